// The sessions of a server, shared by all directories and views.

import { batch } from "solid-js"
import { unwrap } from "solid-js/store"
import type { Message, Part } from "#common/records/message.ts"
import { createState, overwrite, snapshot } from "#renderer/kit/state.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { createJournal } from "#renderer/sync/read/journal.ts"
import type { SessionReader } from "#renderer/sync/read/reader.ts"
import { setList } from "#renderer/sync/read/sorted.ts"
import type { ServerEvent } from "#renderer/sync/server/event/event.ts"
import { createActivity, isWorking } from "#renderer/sync/session/activity.ts"
import { lacksBytes } from "#renderer/sync/session/conversation/attachment.ts"
import {
  createConversation,
  maxPageSize,
  type Paging,
  type SessionConversation
} from "#renderer/sync/session/conversation/conversation.ts"
import { emptySessionData } from "#renderer/sync/session/data.ts"
import { createEventLists } from "#renderer/sync/session/event-list.ts"
import { eventSessionID, isMessageEvent, isRecordEvent } from "#renderer/sync/session/events.ts"
import { createRecords } from "#renderer/sync/session/records.ts"
import type { SessionServices } from "#renderer/sync/session/services.ts"

/** The number of sessions whose messages are kept. Visible, running and waiting sessions are never removed. */
export const conversationLimit = 30

export type ServerSession = ReturnType<typeof createServerSession>

export function createServerSession(reader: SessionReader) {
  const [data, update] = createState(emptySessionData())
  const [paging, updatePaging] = createState<Record<string, Paging>>({})
  const journal = createJournal<ServerEvent>()
  const services: SessionServices = { data, update, journal, reader }

  const pins = new Map<string, number>()
  /** Least recently used first. */
  const conversations = new Map<string, SessionConversation>()
  const activity = createActivity(services)
  const todos = createEventLists(services, { listsIn: ({ todo }) => todo, read: reader.todos, event: "todo.updated" })
  const setBack = createEventLists(services, {
    listsIn: ({ set_back }) => set_back,
    read: reader.setBack,
    event: "session.set-back"
  })
  const records = createRecords(services, { idsInUse, onMissing: remove })

  function idsInUse() {
    const busy = [...conversations].flatMap(([id, conversation]) => (conversation.isInUse() ? id : []))
    const active = [data.session_status, data.permission, data.question].flatMap((list) => Object.keys(unwrap(list)))
    return new Set([...pins.keys(), ...busy, ...active.filter(activity.isActive)])
  }

  function touch(sessionID: string) {
    const show = (now: Paging) =>
      updatePaging((draft) => (draft[sessionID] ? overwrite(draft[sessionID], now) : (draft[sessionID] = now)))
    const conversation = conversations.get(sessionID) ?? createConversation(sessionID, services, show)
    conversations.delete(sessionID)
    conversations.set(sessionID, conversation)
    if (conversations.size > conversationLimit) {
      const protectedIDs = idsInUse().add(sessionID)
      const unused = [...conversations.keys()].filter((id) => !protectedIDs.has(id))
      unused.slice(0, conversations.size - conversationLimit).forEach(evict)
    }
    return conversation
  }

  /** Removes what can be loaded again, but keeps the record, the status and the open requests. */
  function evict(sessionID: string) {
    batch(() => {
      conversations.get(sessionID)?.close()
      conversations.delete(sessionID)
      updatePaging((draft) => delete draft[sessionID])
      todos.evict(sessionID)
      setBack.evict(sessionID)
      records.ignoreRequest(sessionID)
    })
  }

  function remove(sessionID: string) {
    batch(() => {
      evict(sessionID)
      activity.forget(sessionID)
      records.forget(sessionID)
    })
  }

  /** Handles all events of the server. Messages of the second generation are converted to these events first. */
  function apply(event: ServerEvent, directory?: string) {
    journal.record(event)
    if (isMessageEvent(event)) return conversations.get(eventSessionID(event))?.transcript.apply(event)
    if (event.type === "session.deleted") return remove(event.properties.info.id)
    if (isRecordEvent(event)) return void records.remember(event.properties.info)
    if (event.type === "todo.updated") return todos.set(event.properties.sessionID, event.properties.todos)
    if (event.type === "session.set-back") return setBack.set(event.properties.sessionID, event.properties.setBack)
    if (event.type !== "session.diff") return activity.apply(event, directory)
    const { sessionID, diff } = event.properties
    update((draft) => setList(draft.session_diff, sessionID, snapshot([...diff])))
  }

  async function sync(sessionID: string, options: { force?: boolean; messageLimit?: number } = {}) {
    const conversation = touch(sessionID)
    const isWanted = options.force || !conversation.isFresh()
    // The record of a stale conversation has missed the same events.
    const force = options.force || (isWanted && conversation.transcript.range() !== undefined)
    const record = records.resolve(sessionID, { force })
    const messages = isWanted ? conversation.loadLatest(options.messageLimit) : undefined
    // If both fail, throws the error of the record, which says whether the session still exists.
    for (const outcome of await Promise.allSettled([record, messages])) {
      if (outcome.status === "rejected") throw outcome.reason
    }
    // Comes last, because the conversation can be read without it.
    await setBack.load(sessionID).catch(logFailure("read which files were set back"))
  }

  /** Reads a conversation from its newest message back, without storing it. */
  async function* readPages(sessionID: string) {
    let before: string | undefined
    do {
      const { items, cursor } = await reader.messages(sessionID, maxPageSize, before)
      yield items
      before = cursor
    } while (before !== undefined)
  }

  /** Returns the parts of a message with the content of its files, which isn't loaded with the conversation. */
  async function partsWithFiles(sessionID: string, messageID: string): Promise<readonly Part[]> {
    if (data.part[messageID]?.some(lacksBytes)) await touch(sessionID).loadFiles(messageID)
    return data.part[messageID] ?? []
  }

  async function prefetch(sessionID: string, limit: number) {
    const conversation = touch(sessionID)
    if (!conversation.covers(limit)) await conversation.loadLatest(limit)
  }

  /** Called after missed events. Reloads visible and running sessions now, and the others when they are next used. */
  function reloadStale() {
    todos.expire()
    setBack.expire()
    for (const conversation of conversations.values()) conversation.expire()
    const urgent = [...idsInUse()].filter((id) => conversations.has(id))
    return [
      ...urgent.map((id) => sync(id, { force: true })),
      ...urgent.filter((id) => id in unwrap(data.todo)).map((id) => todos.load(id))
    ]
  }

  /** Removes a permission or question that was already answered elsewhere. */
  function dropRequest(sessionID: string, requestID: string) {
    apply({ id: requestID, type: "permission.replied", properties: { sessionID, requestID, reply: "reject" } })
    apply({ id: requestID, type: "question.rejected", properties: { sessionID, requestID } })
  }

  const get = (sessionID: string) => data.info[sessionID]

  return {
    // The fields themselves are never replaced, so this copy stays reactive.
    data: { ...data, session_working: (sessionID: string) => isWorking(data, sessionID) } as const,
    update,
    get,
    peek: get,
    remember: records.remember,
    resolve: records.resolve,
    lineage: records.lineage,

    sync,
    prefetch,
    shouldPrefetch: (sessionID: string, count: number) => !conversations.get(sessionID)?.covers(count),
    fresh: (sessionID: string, maxAgeMs: number) => conversations.get(sessionID)?.isFresh(maxAgeMs) ?? false,
    history: {
      more: (sessionID: string) => paging[sessionID]?.more ?? false,
      loading: (sessionID: string) => paging[sessionID]?.loading ?? false,
      loadMore: (sessionID: string) => touch(sessionID).loadOlder(),
      readRestOfTurn: (sessionID: string, promptID: string) => touch(sessionID).readRestOfTurn(promptID),
      readPages,
      partsWithFiles
    },
    todo(sessionID: string, options?: { force?: boolean }) {
      touch(sessionID)
      return todos.load(sessionID, options)
    },
    optimistic: {
      add: (entry: { sessionID: string; message: Message; parts: readonly Part[] }) =>
        touch(entry.sessionID).transcript.addOptimistic(entry.message, entry.parts),
      /** Called when the server has accepted the prompt. */
      accept: (input: { sessionID: string; messageID: string }) =>
        conversations.get(input.sessionID)?.accept(input.messageID),
      remove: (input: { sessionID: string; messageID: string }) =>
        conversations.get(input.sessionID)?.transcript.removeOptimistic(input.messageID)
    },
    dropRequest,

    pin: (sessionID: string) => void pins.set(sessionID, (pins.get(sessionID) ?? 0) + 1),
    unpin(sessionID: string) {
      const count = (pins.get(sessionID) ?? 0) - 1
      if (count > 0) pins.set(sessionID, count)
      else pins.delete(sessionID)
    },
    evict,

    apply,
    journal,
    reloadStale,
    activity: { refresh: activity.refresh, active: activity.activeSessions, expectRun: activity.expectRun },
    /** The sessions that lists must keep: visible, running and waiting ones, and their ancestors. */
    neededIDs: (): ReadonlySet<string> => records.withAncestors(idsInUse()),
    dispose: () => [...conversations.keys()].forEach(evict)
  }
}
