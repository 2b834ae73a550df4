import type { SessionReader } from "#renderer/sync/read/reader.ts"
import { readPartText } from "#renderer/sync/session/data.ts"
import { createServerSession, type ServerSession } from "#renderer/sync/session/session-store.ts"
import { session } from "#renderer/test/records.ts"

export const notFound = () => new Error("not found", { cause: { status: 404 } })

/** A session store for a server that has every session, all empty and idle unless `reader` says otherwise. */
export const createTestStore = (reader: Partial<SessionReader> = {}) =>
  createServerSession({
    session: async (id) => session(id),
    messages: async () => ({ items: [], cursor: undefined }),
    message: () => Promise.reject(notFound()),
    todos: async () => [],
    setBack: async () => [],
    statuses: async () => ({}),
    permissions: async () => [],
    questions: async () => [],
    ...reader
  })

/** Returns the text parts of each message, joined by "|". */
export const textsOf = ({ data }: Pick<ServerSession, "data">, sessionID = "s") =>
  data.message[sessionID]?.map(({ id }) =>
    (data.part[id] ?? []).map((part) => readPartText(data.part_text_accum_delta, part)).join("|")
  )

/** Resolves after all pending promise callbacks have run. */
export const flushPromises = () =>
  new Promise<void>((resolve) => {
    const channel = new MessageChannel()
    channel.port1.addEventListener("message", () => resolve(channel.port1.close()))
    channel.port1.start()
    channel.port2.postMessage(null)
  })
