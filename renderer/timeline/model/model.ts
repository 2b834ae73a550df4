// The messages of the open session: loads them page by page, and hides those after the revert point.

import { type Accessor, createEffect, createMemo, createSignal, on, onCleanup } from "solid-js"
import type { Message } from "#common/records/message.ts"
import { sameItems } from "#renderer/kit/same-items.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { useServerSync } from "#renderer/sync/mirror/server-sync.tsx"
import { binarySearch } from "#renderer/sync/read/sorted.ts"
import { initialMessagePageSize } from "#renderer/sync/session/conversation/conversation.ts"
import { messageKey } from "#renderer/sync/session/order.ts"
import { useSync } from "#renderer/sync/sync.ts"
import { messagesBeforeRevert } from "#renderer/timeline/model/turns.ts"

export type TimelineModel = ReturnType<typeof createTimelineModel>

/** Events keep a cached session up to date. Older ones are still read again, in case an event was missed. */
const sessionFreshnessMs = 60_000
const noMessages: readonly Message[] = []

export function createTimelineModel(input: {
  sessionID: Accessor<string | undefined>
  revertMessageID: Accessor<string | undefined>
}) {
  const sync = useSync()
  const server = useServerSync()
  const sessionID = createMemo(() => input.sessionID() || undefined)
  const revertMessageID = createMemo(() => input.revertMessageID())
  const storedMessages = createMemo(() => sync().data.message[sessionID() ?? ""])
  // A cached session also opens with its last page only. Its other messages are treated as older history.
  const pageStart = createMemo(
    on(sessionID, () => {
      const [key, setKey] = createSignal(findPageStart(storedMessages() ?? noMessages, initialMessagePageSize))
      return { key, setKey }
    })
  )
  const hiddenCount = createMemo(() => binarySearch(storedMessages() ?? noMessages, pageStart().key(), messageKey))
  const messages = createMemo(() => storedMessages()?.slice(hiddenCount()) ?? noMessages)
  const ready = createMemo(() => !sessionID() || storedMessages() !== undefined)
  const visibleMessages = createMemo(() => messagesBeforeRevert(messages(), revertMessageID()))
  const userMessages = createMemo(on(messages, usersOf), [], { equals: sameItems })
  const visibleUserMessages = createMemo(on(visibleMessages, usersOf), [], { equals: sameItems })
  const [failure, setFailure] = createSignal<unknown>()

  function load() {
    const id = sessionID()
    setFailure(undefined)
    if (!id) return
    const loading = sync().session.sync(id)
    loading.catch((error: unknown) => sessionID() === id && setFailure(() => error))
  }

  /** Waits for the first paint, which shows the cached messages. */
  function refreshSoon(id: string) {
    const { session } = sync()
    const refresh = () => session.sync(id, { force: true }).catch(logFailure(`refresh ${id}`))
    let timer: number | undefined
    const frame = requestAnimationFrame(() => (timer = setTimeout(refresh)))
    onCleanup(() => {
      cancelAnimationFrame(frame)
      clearTimeout(timer)
    })
  }

  createEffect(
    on([sessionID, sync], ([id]) => {
      if (id && storedMessages() && !server().session.fresh(id, sessionFreshnessMs)) refreshSoon(id)
      load()
    })
  )

  const hasMore = createMemo(() => hiddenCount() > 0 || sync().session.history.more(sessionID() ?? ""))
  const loading = createMemo(() => sync().session.history.loading(sessionID() ?? ""))

  async function loadOlder() {
    const id = sessionID()
    if (!id || !hasMore() || loading()) return
    const isCached = hiddenCount() > 0
    pageStart().setKey(isCached ? findPageStart(storedMessages() ?? noMessages, 2 * messages().length + 1) : "")
    if (!isCached) await sync().session.history.loadMore(id)
  }

  return {
    sessionID,
    ready,
    /** Why the messages could not be loaded. Undefined if cached ones are shown. */
    failure: () => (ready() ? undefined : failure()),
    retry: load,
    messages,
    visibleMessages,
    userMessages,
    visibleUserMessages,
    lastUserMessage: () => visibleUserMessages().at(-1),
    history: { hasMore, loading, loadOlder }
  }
}

/**
 * The key of the latest user message with at least `count` messages from there on. Empty if that includes all messages.
 */
function findPageStart(messages: readonly Message[], count: number) {
  let index = messages.length - count
  while (index > 0 && !isUser(messages[index]!)) index--
  return index > 0 ? messageKey(messages[index]!) : ""
}

const isUser = (message: Message) => message.role === "user"
const usersOf = (messages: readonly Message[]) => messages.filter(isUser)
