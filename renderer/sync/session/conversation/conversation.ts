// Loads the messages of a session, one page at a time, and knows whether they are up to date.

import { batch } from "solid-js"
import type { StoredMessage } from "#common/records/message.ts"
import { serverErrorStatus } from "#renderer/sync/server/error.ts"
import type { Page } from "#renderer/sync/session/conversation/merge.ts"
import { createTranscript } from "#renderer/sync/session/conversation/transcript.ts"
import { eventSessionID, isMessageEvent } from "#renderer/sync/session/events.ts"
import type { SessionServices } from "#renderer/sync/session/services.ts"

export const initialMessagePageSize = 60
/** Second-generation servers refuse larger pages. */
export const maxPageSize = 200
const prefetchFreshMs = 15_000

export interface Paging {
  more: boolean
  loading: boolean
}

export type SessionConversation = ReturnType<typeof createConversation>

export function createConversation(sessionID: string, services: SessionServices, onPaging: (paging: Paging) => void) {
  const { journal, reader } = services
  const transcript = createTranscript(sessionID, services, reloadMessage)
  let queue: Promise<unknown> = Promise.resolve()
  /** Waiting and running reads. Concurrent callers with the same name share one. */
  const reads = new Map<string, Promise<void>>()
  let pageLoads = 0
  /** The number of interruptions of the event stream. A read that began before the last one is stale. */
  let interruptions = 0
  let lastLoad: { interruptions: number; at: number } | undefined
  /** The accepted prompts, each with the number of interruptions before the server has accepted it. */
  const acceptedPrompts = new Map<string, number>()
  let isClosed = false

  function enqueue(name: string, read: () => Promise<Page | undefined>, onApplied?: () => void) {
    const pending = reads.get(name)
    if (pending) return pending
    const done = queue
      .then(() => (isClosed ? undefined : readAndApply(read, onApplied)))
      .finally(() => reads.delete(name))
    reads.set(name, done)
    queue = Promise.allSettled([done])
    return done
  }

  const readAndApply = (read: () => Promise<Page | undefined>, onApplied?: () => void) =>
    journal.recordDuring(
      (event) => isMessageEvent(event) && eventSessionID(event) === sessionID,
      async (events) => {
        const page = await read()
        if (!page || isClosed) return
        batch(() => {
          transcript.applyPage(page, events.filter(isMessageEvent))
          onApplied?.()
          showPaging()
        })
      }
    )

  async function withPagingStatus(load: Promise<void>) {
    pageLoads++
    showPaging()
    try {
      await load
    } finally {
      pageLoads--
      showPaging()
    }
  }

  function showPaging() {
    if (!isClosed) onPaging({ more: transcript.range()?.cursor !== undefined, loading: pageLoads > 0 })
  }

  function loadLatest(limit = Math.max(transcript.size(), initialMessagePageSize)) {
    const interruptionsBefore = interruptions
    const read = async (): Promise<Page> => {
      confirmAcceptedBefore(interruptionsBefore)
      const page = await reader.messages(sessionID, Math.min(limit, maxPageSize))
      return { kind: "latest", ...page, roots: await readRoots(page.items) }
    }
    return withPagingStatus(
      enqueue(
        `latest ${interruptions}`,
        read,
        () => (lastLoad = { interruptions: interruptionsBefore, at: Date.now() })
      )
    )
  }

  /** Events about these prompts may have been missed, so the next page decides whether they still exist. */
  function confirmAcceptedBefore(interruptionCount: number) {
    for (const [messageID, interruptionsThen] of acceptedPrompts) {
      if (interruptionsThen >= interruptionCount) continue
      transcript.confirm(messageID)
      acceptedPrompts.delete(messageID)
    }
  }

  /** Loads the missing prompts of the answers, because an answer is never shown without its prompt. */
  async function readRoots(items: readonly StoredMessage[]) {
    const missing = new Set(items.flatMap(({ info }) => (info.role === "assistant" ? info.parentID : [])))
    for (const { info } of items) if (info.role === "user") missing.delete(info.id)
    const roots = (await Promise.all([...missing].map((id) => readMessage(id)))).flat()
    const invalidRoot = roots.find(({ info }) => info.role !== "user")
    if (invalidRoot) throw new Error(`Assistant parent is not a user message: ${invalidRoot.info.id}`)
    return roots
  }

  /** Returns an empty list if the message was deleted. */
  const readMessage = (messageID: string, options?: { withFiles: boolean }) =>
    reader.message(sessionID, messageID, options).then(
      (message) => [message],
      (failure: unknown) => (serverErrorStatus(failure) === 404 ? [] : Promise.reject(failure))
    )

  const loadOlder = () =>
    withPagingStatus(
      enqueue("older", async () => {
        const before = transcript.range()?.cursor
        if (before === undefined) return undefined
        // Merging takes longer the more is loaded, so the pages grow.
        const limit = Math.min(Math.max(transcript.size(), initialMessagePageSize), maxPageSize)
        return { kind: "older", ...(await reader.messages(sessionID, limit, before)) }
      })
    )

  /**
   * Reads the rest of the oldest turn, of which the first page may contain only the prompt and the last messages.
   * Doesn't store them: merging thousands would freeze the page for seconds.
   */
  async function* readRestOfTurn(promptID: string) {
    let before = transcript.lacksPartOfTurn() ? transcript.range()?.cursor : undefined
    while (before !== undefined && !isClosed) {
      const { items, cursor } = await reader.messages(sessionID, maxPageSize, before)
      yield items.filter(({ info }) => info.role === "assistant" && info.parentID === promptID)
      before = items.some(({ info }) => info.id === promptID) ? undefined : cursor
    }
  }

  /** Reloads a message after a delta was missed. */
  function reloadMessage(messageID: string) {
    if (reads.has(messageID)) return
    enqueue(messageID, async () => ({ kind: "single", items: await readMessage(messageID) })).catch((failure) =>
      console.warn("Failed to reload a message whose text has a gap", messageID, failure)
    )
  }

  /** Loads the content of a message's files. */
  const loadFiles = (messageID: string) =>
    enqueue(`files ${messageID}`, async () => ({
      kind: "single",
      items: await readMessage(messageID, { withFiles: true })
    }))

  const isFresh = (maxAgeMs = Infinity) =>
    lastLoad?.interruptions === interruptions && Date.now() - lastLoad.at <= maxAgeMs

  return {
    transcript,
    loadLatest,
    loadOlder,
    loadFiles,
    readRestOfTurn,
    isFresh,
    covers: (count: number) =>
      isFresh(prefetchFreshMs) && (transcript.range()?.cursor === undefined || transcript.size() >= count),
    isInUse: () => reads.size > 0 || transcript.hasOptimistic(),
    accept: (messageID: string) => void acceptedPrompts.set(messageID, interruptions),
    expire: () => void interruptions++,
    /** Running reads ignore their responses. */
    close() {
      isClosed = true
      reader.forget?.(sessionID)
      transcript.clear()
    }
  }
}
