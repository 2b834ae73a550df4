// Which sessions are running, and which permissions and questions they wait for. The server keeps this only in memory,
// for each directory.

import { batch } from "solid-js"
import { unwrap } from "solid-js/store"
import { pathKey } from "#renderer/kit/path-key.ts"
import { overwrite, snapshot } from "#renderer/kit/state.ts"
import { byId, removeById, setList, upsert } from "#renderer/sync/read/sorted.ts"
import type { ServerEvent } from "#renderer/sync/server/event/event.ts"
import type { SessionData } from "#renderer/sync/session/data.ts"
import type { SessionServices } from "#renderer/sync/session/services.ts"

type Activity = Pick<SessionData, "session_status" | "permission" | "question">

export function createActivity({ data, update, journal, reader }: SessionServices) {
  const unwrapped = unwrap(data)
  /** The directories of all running or waiting sessions, which are reloaded after missed events. */
  const directories = new Map<string, string>()
  /** The sessions to which a prompt is being sent. They count as running, although the server doesn't list them yet. */
  const expectedRuns = new Set<string>()
  /** The newest read of each list and directory. Only its response is stored. */
  const newestReads = new Map<string, symbol>()

  const isActive = (sessionID: string) =>
    isWorking(unwrapped, sessionID) ||
    Boolean(unwrapped.permission[sessionID]?.length || unwrapped.question[sessionID]?.length)

  function updateDirectory(
    sessionID: string,
    directory = directories.get(sessionID) ?? unwrapped.info[sessionID]?.directory
  ) {
    if (directory !== undefined && isActive(sessionID)) directories.set(sessionID, directory)
    else directories.delete(sessionID)
  }

  function apply(event: ServerEvent, directory?: string) {
    const change = changeOf(event)
    if (!change) return
    if (event.type.startsWith("session.")) expectedRuns.delete(change.sessionID)
    update(change.reduce)
    updateDirectory(change.sessionID, directory)
  }

  /** Reads one of the three lists of a directory. Sessions that are missing in it are idle, or wait for no answer. */
  function reloadList<Name extends keyof Activity>(name: Name, directory: string, read: () => Promise<Activity[Name]>) {
    const key = `${name} ${pathKey(directory)}`
    const token = Symbol()
    newestReads.set(key, token)
    return journal.recordDuring(
      (event) => changeOf(event) !== undefined,
      async (events) => {
        const answer = await read()
        if (newestReads.get(key) !== token) return
        const listed = Object.keys(answer)
        const now: Activity = { session_status: {}, permission: {}, question: {}, [name]: answer }
        for (const event of events) changeOf(event)?.reduce(now)
        for (const id of expectedRuns) now.session_status[id] ??= { type: "busy" }

        const ids = new Set([...listed, ...Object.keys(unwrapped[name]).filter((id) => isInDirectory(id, directory))])
        // In one batch, because listeners for new requests need their directories.
        batch(() => {
          update((draft) => ids.forEach((id) => copyEntry(name, id, now, draft)))
          // Some servers return the running sessions of all directories, but requests always belong to the given one.
          const directoryOf = (id: string) => unwrapped.info[id]?.directory ?? directories.get(id)
          for (const id of ids) updateDirectory(id, (name === "session_status" && directoryOf(id)) || directory)
        })
      }
    )
  }

  /**
   * Shows an idle session as busy. Returns a function that must be called when the prompt has arrived or failed, or
   * undefined if the session is busy already.
   */
  function expectRun(sessionID: string) {
    if (isWorking(unwrapped, sessionID)) return undefined
    const show = (type: "busy" | "idle") => {
      update((draft) => setStatus(draft, sessionID, { type }))
      updateDirectory(sessionID)
    }
    expectedRuns.add(sessionID)
    show("busy")
    return (hasArrived: boolean) => {
      if (expectedRuns.delete(sessionID) && !hasArrived) show("idle")
    }
  }

  function isInDirectory(sessionID: string, directory: string) {
    const sessionDirectory = directories.get(sessionID) ?? unwrapped.info[sessionID]?.directory
    return sessionDirectory !== undefined && pathKey(sessionDirectory) === pathKey(directory)
  }

  async function refresh(directory: string) {
    await Promise.all([
      reloadList("session_status", directory, async () => ({ ...(await reader.statuses(directory)) })),
      reloadList("permission", directory, async () => groupBySession(await reader.permissions(directory))),
      reloadList("question", directory, async () => groupBySession(await reader.questions(directory)))
    ])
  }

  return {
    apply,
    refresh,
    expectRun,
    isActive,
    /** The running and waiting sessions, each with its directory. */
    activeSessions: (): ReadonlyMap<string, string> => directories,
    forget(sessionID: string) {
      update((draft) => removeActivity(draft, sessionID))
      directories.delete(sessionID)
    }
  }
}

export const isWorking = (data: Pick<SessionData, "session_status">, sessionID: string) =>
  (data.session_status[sessionID]?.type ?? "idle") !== "idle"

/** Returns the change that an event makes, which is applied to the store and to responses that are older. */
function changeOf({ type, properties }: ServerEvent) {
  const change = (sessionID: string, reduce: (into: Activity) => void) => ({ sessionID, reduce })
  switch (type) {
    case "session.status": {
      const { sessionID, status } = properties
      return change(sessionID, (into) =>
        status.type === "idle" ? endRun(into, sessionID) : setStatus(into, sessionID, status)
      )
    }
    case "session.execution.started":
      return change(properties.sessionID, (into) => setStatus(into, properties.sessionID, { type: "busy" }))
    case "session.execution.succeeded":
    case "session.execution.failed":
    case "session.execution.interrupted":
      return change(properties.sessionID, (into) => endRun(into, properties.sessionID))
    case "session.retry.scheduled": {
      const { sessionID, attempt, error, at: next } = properties
      const retry = { type: "retry", attempt, message: error.message, next } as const
      return change(sessionID, (into) => setStatus(into, sessionID, retry))
    }
    case "permission.asked":
      return change(properties.sessionID, (into) => addRequest(into.permission, properties))
    case "question.asked":
      return change(properties.sessionID, (into) => addRequest(into.question, properties))
    case "permission.replied":
    case "question.replied":
    case "question.rejected":
      return change(properties.sessionID, (into) => {
        const lists = type === "permission.replied" ? into.permission : into.question
        removeById(lists[properties.sessionID], properties.requestID)
      })
    case "session.deleted":
      return change(properties.info.id, (into) => removeActivity(into, properties.info.id))
    default:
      return undefined
  }
}

function setStatus(into: Activity, sessionID: string, status: Activity["session_status"][string]) {
  const known = into.session_status[sessionID]
  if (known) overwrite(known, { ...status })
  else into.session_status[sessionID] = { ...status }
}

function addRequest<Request extends SessionRequest>(lists: Record<string, Request[]>, request: Request) {
  const known = lists[request.sessionID]
  if (known) upsert(known, request)
  else lists[request.sessionID] = [snapshot(request)]
}

/** Also removes the requests of tool calls, which end with the run. The server sends no event for each of them. */
function endRun(into: Activity, sessionID: string) {
  setStatus(into, sessionID, { type: "idle" })
  const lists: (SessionRequest[] | undefined)[] = [into.permission[sessionID], into.question[sessionID]]
  for (const list of lists) for (const { id } of list?.filter(({ tool }) => tool) ?? []) removeById(list, id)
}

function removeActivity(into: Activity, sessionID: string) {
  delete into.session_status[sessionID]
  delete into.permission[sessionID]
  delete into.question[sessionID]
}

function copyEntry(name: keyof Activity, id: string, from: Activity, into: Activity) {
  if (name === "session_status") setStatus(into, id, from.session_status[id] ?? { type: "idle" })
  else setList<SessionRequest>(into[name], id, from[name][id] ?? [])
}

interface SessionRequest {
  readonly id: string
  readonly sessionID: string
  readonly tool?: object
}

function groupBySession<Request extends SessionRequest>(requests: readonly Request[]) {
  const complete = requests.filter((request) => request.id && request.sessionID).sort(byId)
  return Object.fromEntries(Map.groupBy(complete, (request) => request.sessionID))
}
