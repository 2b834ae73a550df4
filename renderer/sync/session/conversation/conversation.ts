// One session's history: which pages are read, one read after the other, and how fresh they are.

import { batch } from "solid-js"
import type { StoredMessage } from "#common/message.ts"
import { serverErrorStatus } from "#renderer/sync/server/error.ts"
import type { Page } from "#renderer/sync/session/conversation/merge.ts"
import { createTranscript } from "#renderer/sync/session/conversation/transcript.ts"
import { eventSessionID, isMessageEvent } from "#renderer/sync/session/events.ts"
import type { SessionServices } from "#renderer/sync/session/services.ts"

export const initialMessagePageSize = 60
/** Second-generation servers refuse more. */
const largestPageSize = 200
const prefetchFreshMs = 15_000

export interface Paging {
  more: boolean
  loading: boolean
}

export type SessionConversation = ReturnType<typeof createConversation>

export function createConversation(sessionID: string, services: SessionServices, show: (paging: Paging) => void) {
  const { journal, reader } = services
  const transcript = createTranscript(sessionID, services, repair)
  let queue: Promise<unknown> = Promise.resolve()
  /** The reads that wait or run, by what they read; a second caller joins. */
  const reads = new Map<string, Promise<void>>()
  let pageLoads = 0
  /** Counts the gaps in the event stream. A read that began before one is stale even when it ends after it. */
  let era = 0
  let loaded: { era: number; at: number } | undefined
  /** The prompts that the server has taken, each with the era in which it said so. */
  const accepted = new Map<string, number>()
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
    journal.during(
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

  async function asPageLoad(load: Promise<void>) {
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
    if (!isClosed) show({ more: transcript.range()?.cursor !== undefined, loading: pageLoads > 0 })
  }

  function loadLatest(limit = Math.max(transcript.size(), initialMessagePageSize)) {
    const askedIn = era
    const read = async (): Promise<Page> => {
      confirmAcceptedBefore(askedIn)
      const page = await reader.messages(sessionID, Math.min(limit, largestPageSize))
      return { kind: "latest", ...page, roots: await readRoots(page.items) }
    }
    return asPageLoad(enqueue(`latest ${era}`, read, () => (loaded = { era: askedIn, at: Date.now() })))
  }

  /** Their echo may have been lost in the gap, and so may their removal: only a page can tell. */
  function confirmAcceptedBefore(gap: number) {
    for (const [messageID, acceptedIn] of accepted) {
      if (acceptedIn >= gap) continue
      transcript.confirm(messageID)
      accepted.delete(messageID)
    }
  }

  /** An answer is never shown without the prompt that began its turn. */
  async function readRoots(items: readonly StoredMessage[]) {
    const missing = new Set(items.flatMap(({ info }) => (info.role === "assistant" ? info.parentID : [])))
    for (const { info } of items) if (info.role === "user") missing.delete(info.id)
    const roots = (await Promise.all([...missing].map(readMessage))).flat()
    const odd = roots.find(({ info }) => info.role !== "user")
    if (odd) throw new Error(`Assistant parent is not a user message: ${odd.info.id}`)
    return roots
  }

  /** An empty list when the server no longer has it. */
  const readMessage = (messageID: string) =>
    reader.message(sessionID, messageID).then(
      (message) => [message],
      (failure: unknown) => (serverErrorStatus(failure) === 404 ? [] : Promise.reject(failure))
    )

  const loadOlder = () =>
    asPageLoad(
      enqueue("older", async () => {
        const before = transcript.range()?.cursor
        if (before === undefined) return undefined
        // Each page is merged with all that is loaded, so the way far back is taken in longer steps.
        const limit = Math.min(Math.max(transcript.size(), initialMessagePageSize), largestPageSize)
        return { kind: "older", ...(await reader.messages(sessionID, limit, before)) }
      })
    )

  /** A delta didn't fit: its part, or a piece of its text, was missed. */
  function repair(messageID: string) {
    if (reads.has(messageID)) return
    enqueue(messageID, async () => ({ kind: "single", items: await readMessage(messageID) })).catch((failure) =>
      console.warn("Failed to reload a message whose text has a gap", messageID, failure)
    )
  }

  const isFresh = (maxAgeMs = Infinity) => loaded?.era === era && Date.now() - loaded.at <= maxAgeMs

  return {
    transcript,
    loadLatest,
    loadOlder,
    isFresh,
    covers: (count: number) =>
      isFresh(prefetchFreshMs) && (transcript.range()?.cursor === undefined || transcript.size() >= count),
    isInUse: () => reads.size > 0 || transcript.hasOptimistic(),
    accept: (messageID: string) => void accepted.set(messageID, era),
    expire: () => void era++,
    /** Reads that still run drop their answers. */
    close() {
      isClosed = true
      reader.forget?.(sessionID)
      transcript.clear()
    }
  }
}
