// The model of the last prompt that a server has accepted. It is shared by all windows and stored on disk.

import { createSignal, onCleanup, untrack } from "solid-js"
import { generateID } from "#common/identifier.ts"
import { isRecord, parseJson } from "#common/json.ts"
import type { ModelRef } from "#common/records/message.ts"
import type { Platform } from "#renderer/platform/platform.ts"
import type { ServerScope } from "#renderer/platform/scope.ts"
import { logStorageFailure } from "#renderer/platform/storage/failure.ts"
import { Persist } from "#renderer/platform/storage/target.ts"
import type { ServerEvent } from "#renderer/sync/server/event/event.ts"
import type { Protocol } from "#renderer/sync/server/protocol.ts"

interface LastSentModelRecord {
  /** Created when the prompt is sent, not when it is confirmed. A newer prompt has a greater text. */
  readonly order: string
  readonly model: ModelRef
}

interface PendingPrompt {
  readonly sessionID: string
  readonly order: string
  readonly timer: ReturnType<typeof setTimeout> | undefined
  /** Whether a second-generation server has begun to answer it. The session's next step contains the model. */
  isPromoted?: boolean
}

const PENDING_MS = 5 * 60_000

export function createLastSentModel(scope: ServerScope, platform: Pick<Platform, "storage">) {
  const { current, loading, refresh, remember } = createSharedRecord(scope, platform)
  const pending = new Map<string, PendingPrompt>()
  let isDisposed = false

  /** Returns a function that must be called if the server doesn't accept the prompt. */
  function track(sessionID: string, messageID: string, protocol: Protocol) {
    if (isDisposed || pending.has(messageID)) return () => {}
    const order = `${String(Date.now()).padStart(16, "0")}:${generateID("message")}`
    // No time limit for second-generation servers, which can queue a prompt for any length of time.
    const timer = protocol === "v1" ? setTimeout(() => stopTracking(messageID), PENDING_MS) : undefined
    const prompt = { sessionID, order, timer }
    pending.set(messageID, prompt)
    return () => {
      if (pending.get(messageID) === prompt) stopTracking(messageID)
    }
  }

  function stopTracking(messageID: string) {
    clearTimeout(pending.get(messageID)?.timer)
    pending.delete(messageID)
  }

  function confirm(messageID: string, sessionID: string, { providerID, modelID }: ModelRef) {
    const prompt = pending.get(messageID)
    if (prompt?.sessionID !== sessionID) return
    stopTracking(messageID)
    remember({ order: prompt.order, model: { providerID, modelID } })
  }

  const promotedPrompts = (sessionID: string) =>
    [...pending].filter(([, prompt]) => prompt.isPromoted && prompt.sessionID === sessionID).map(([id]) => id)

  function observe({ type, properties }: ServerEvent) {
    switch (type) {
      case "message.updated": {
        const { info } = properties
        return info.role === "user" ? confirm(info.id, info.sessionID, info.model) : undefined
      }
      case "session.input.promoted": {
        const prompt = pending.get(properties.inputID)
        if (prompt?.sessionID !== properties.sessionID || prompt.isPromoted) return
        promotedPrompts(properties.sessionID).forEach(stopTracking)
        prompt.isPromoted = true
        return
      }
      case "session.step.started": {
        const { sessionID, model } = properties
        const usedModel = { providerID: model.providerID, modelID: model.id }
        return promotedPrompts(sessionID).forEach((id) => confirm(id, sessionID, usedModel))
      }
      case "session.execution.succeeded":
      case "session.execution.interrupted":
      case "session.execution.failed":
        return promotedPrompts(properties.sessionID).forEach(stopTracking)
    }
  }

  onCleanup(() => {
    isDisposed = true
    for (const messageID of pending.keys()) stopTracking(messageID)
  })

  return { current, loading, refresh, track, confirm, observe, tracks: (messageID: string) => pending.has(messageID) }
}

/** The newest record of all windows. A window writes it under a lock, and then tells the others to read it. */
function createSharedRecord(scope: ServerScope, platform: Pick<Platform, "storage">) {
  const name = `quorvel:last-sent-model:${scope}`
  const { storage, key } = Persist.serverGlobal(scope, "last-sent-model")
  const store = platform.storage(storage)
  const channel = new BroadcastChannel(name)
  const [record, setRecord] = createSignal<LastSentModelRecord>()
  const [loading, setLoading] = createSignal(true)
  let pendingRead: Promise<void> | undefined
  let writes = Promise.resolve()
  let isDisposed = false

  function setIfNewer(next: LastSentModelRecord | undefined) {
    if (next && !isDisposed) setRecord((known) => (known && known.order >= next.order ? known : next))
  }

  async function read() {
    const stored = readRecord(await store.getItem(key))
    setIfNewer(stored)
    return stored
  }

  function refresh() {
    if (isDisposed) return Promise.resolve()
    setLoading(true)
    return (pendingRead ??= read()
      .catch(logStorageFailure("Could not read the last sent model"))
      .then(() => {
        pendingRead = undefined
        setLoading(false)
      }))
  }

  async function persist(next: LastSentModelRecord) {
    if (isDisposed) return
    const stored = await read()
    if (isDisposed || untrack(record)?.order !== next.order || stored?.order === next.order) return
    await store.setItem(key, JSON.stringify(next))
    if (!isDisposed) channel.postMessage(null)
  }

  function remember(next: LastSentModelRecord) {
    setIfNewer(next)
    // A page that another computer serves over plain HTTP has no `navigator.locks`.
    const persistUnderLock = () =>
      navigator.locks ? navigator.locks.request(name, () => persist(next)) : persist(next)
    writes = writes.then(persistUnderLock).catch(logStorageFailure("Could not store the last sent model"))
  }

  // A running read may have begun before the other window has written, so a new one follows it.
  channel.addEventListener("message", () => void Promise.resolve(pendingRead).then(refresh))
  onCleanup(() => {
    isDisposed = true
    channel.close()
  })
  void refresh()

  return { current: () => record()?.model, loading, refresh, remember }
}

function readRecord(text: string | null): LastSentModelRecord | undefined {
  const value = parseJson(text ?? "")
  if (!isRecord(value) || !isRecord(value["model"])) return undefined
  const order = value["order"]
  const { providerID, modelID } = value["model"]
  if (typeof order !== "string" || !/^\d{16}:msg_/.test(order)) return undefined
  if (typeof providerID !== "string" || typeof modelID !== "string") return undefined
  return { order, model: { providerID, modelID } }
}
