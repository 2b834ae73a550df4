// Reads the lists of sessions that can span several pages.

import type { Session } from "#common/records/session.ts"
import type { ServerApi, SessionListInput } from "#renderer/sync/server/api/api.ts"
import type { ServerSDK } from "#renderer/sync/server/sdk.ts"

/**
 * Serves as both the requested page size and the end test of `loadHomeSessionIndex`, so it must be
 * a size that the server really fills when more sessions exist.
 */
export const HOME_V2_SESSION_PAGE_LIMIT = 200
const HOME_V1_SESSION_PAGE_LIMIT = 5000
const TIMEOUT_MS = 30_000

/** Returns all matching sessions. The input has no `limit`, because a first-generation server would stop there. */
export async function listAllSessions(
  api: Pick<ServerApi["session"], "list">,
  input: Omit<SessionListInput, "limit" | "cursor">
) {
  const sessions: Session[] = []
  let cursor: string | undefined
  do {
    const page = await api.list({ ...input, cursor })
    sessions.push(...page.data)
    // An empty page ends the loop even if it names a next cursor.
    cursor = page.data.length > 0 ? page.cursor.next : undefined
  } while (cursor !== undefined)
  return sessions
}

/** Returns the sessions without a parent of all projects, also the archived ones. */
export const readHomeSessions = (sdk: ServerSDK, waitForStream: () => Promise<void>, signal: AbortSignal) =>
  withSidebarRequestTimeout(async (timedSignal) => {
    // Runs inside the timed call, so waiting for the stream uses up part of the same time limit as
    // the requests.
    await waitForStream()
    return (await sdk.protocol) === "v1"
      ? loadLegacyHomeSessionIndex(sdk.client.experimental.session, timedSignal)
      : loadHomeSessionIndex(sdk.api.session.list, timedSignal)
  }, signal)

export async function loadLegacyHomeSessionIndex(
  api: Pick<ServerSDK["client"]["experimental"]["session"], "list">,
  signal: AbortSignal
) {
  const sessions: Session[] = []
  let cursor: number | undefined
  while (true) {
    signal.throwIfAborted()
    const query = { roots: true, archived: true, limit: HOME_V1_SESSION_PAGE_LIMIT, cursor }
    const { data, response } = await api.list(query, { signal })
    // Pushes one by one, because a spread would pass a whole page, up to 5000 sessions, as
    // arguments of one call.
    for (const session of data) sessions.push(session)
    const next = response.headers.get("x-next-cursor")
    if (!next) return sessions
    // A cursor equal to the one just sent would request the same page forever, so it is an error,
    // like one that isn't a number.
    if (!Number.isFinite(Number(next)) || Number(next) === cursor) throw new Error("Invalid session index cursor")
    cursor = Number(next)
  }
}

export async function loadHomeSessionIndex(list: ServerApi["session"]["list"], signal: AbortSignal) {
  const sessions: Session[] = []
  let cursor: string | undefined
  do {
    const page = await list({ limit: HOME_V2_SESSION_PAGE_LIMIT, order: "desc", cursor }, { signal })
    sessions.push(...page.data)
    // With 450 sessions the pages hold 200, 200 and 50, and the third one ends the loop. After a
    // full page, the server's cursor decides.
    cursor = page.data.length < HOME_V2_SESSION_PAGE_LIMIT ? undefined : page.cursor.next
  } while (cursor !== undefined)
  return sessions
}

/** Rejects after the time limit and when the caller aborts, even if `load` ignores its signal. */
export async function withSidebarRequestTimeout<Result>(
  load: (signal: AbortSignal) => Promise<Result>,
  signal: AbortSignal,
  timeoutMs = TIMEOUT_MS
) {
  signal.throwIfAborted()
  const timeout = new AbortController()
  const timedSignal = AbortSignal.any([signal, timeout.signal])
  const timer = setTimeout(() => timeout.abort(new DOMException("Session index timed out", "TimeoutError")), timeoutMs)
  // Never resolves. It only gives the race below a side that rejects as soon as either signal
  // aborts.
  const aborted = Promise.withResolvers<never>()
  const reject = () => aborted.reject(timedSignal.reason)
  timedSignal.addEventListener("abort", reject)
  try {
    return await Promise.race([load(timedSignal), aborted.promise])
  } finally {
    // Runs on every outcome. Otherwise the timer would keep running, and the listener would stay
    // registered, after the result is known.
    clearTimeout(timer)
    timedSignal.removeEventListener("abort", reject)
  }
}
