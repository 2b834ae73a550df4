// Decides how the permission requests of a server are answered: by smart approval, by auto-accept, or by the user.

import { batch, createEffect, on, onCleanup } from "solid-js"
import { isRecord } from "#common/json.ts"
import type { PermissionReply, PermissionRequest } from "#common/records/permission.ts"
import { pathKey } from "#renderer/kit/path-key.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import { persisted } from "#renderer/platform/storage/persisted.ts"
import { Persist } from "#renderer/platform/storage/target.ts"
import { createApprovalConnection } from "#renderer/state/permission/approval.ts"
import { type Ask, createAutoResponder, type Rule } from "#renderer/state/permission/auto-responder.ts"
import { sessionLineage } from "#renderer/state/project/lineage.ts"
import type { ServerBundle } from "#renderer/sync/server/bundle.ts"
import { serverErrorStatus } from "#renderer/sync/server/error.ts"

/** Without a timeout, a reply that hangs would hide its request forever. */
const REPLY_TIMEOUT_MS = 10_000

export type ServerPermissionState = ReturnType<typeof createServerPermissionState>

interface Answer {
  sessionID: string
  requestID: string
  reply: PermissionReply
  directory?: string | undefined
}

/** `directories` are the open ones. They may have pending requests whose events were missed. */
export function createServerPermissionState({ sdk, sync }: ServerBundle, directories: () => readonly string[]) {
  const platform = usePlatform()
  const sessions = sync.session
  // Shared between windows, so that turning auto-accept off in one window also stops the others.
  const [switches, update, ready] = persisted<{ autoAccept: AutoAccept }>(
    Persist.shared({ ...Persist.serverGlobal(sdk.scope, "permission"), migrate: migrateAutoAccept }),
    { autoAccept: {} }
  )
  const approval = createApprovalConnection({
    serverURL: sdk.url,
    bridge: () => platform.smartApproval,
    onEnabled({ sessionID, directory }) {
      disableAutoAccept(sessionID, directory)
      responder.forgetFailures()
      void listRequests(directory)
    }
  })
  const responder = createAutoResponder({
    pending: () => Object.values(sessions.data.permission).flatMap((list) => list.flatMap((each) => askOf(each) ?? [])),
    ruleFor,
    lineage: ({ request }) => sessions.lineage.resolve(request.sessionID),
    accept: ({ request, directory }) =>
      reply({ sessionID: request.sessionID, requestID: request.id, reply: "once", directory }),
    // Reads the list afterwards to see whether the review has answered. The event may come later, and the dock would
    // flicker.
    review: ({ request, directory }) => approval.review(request, directory).finally(() => listRequests(directory))
  })

  onCleanup(approval.dispose)
  createEffect(on(ready, listAutomaticRequests))
  sdk.event.listen(({ details }) => details.type === "server.connected" && listAutomaticRequests())

  function askOf(request: PermissionRequest, fallbackDirectory?: string): Ask | undefined {
    const directory =
      sessions.activity.active().get(request.sessionID) ??
      sessions.peek(request.sessionID)?.directory ??
      fallbackDirectory
    return directory ? { request, directory } : undefined
  }

  function ruleFor({ request: { sessionID, permission }, directory }: Ask): Rule {
    // Accepted automatically, an endless loop would use up the account.
    if (permission === "doom_loop") return "user"
    if (approval.isEnabled(sessionID, directory)) return "review"
    if (!ready()) return "user"
    const sessionSwitch = overrideOf(sessionID, directory)
    if (sessionSwitch !== undefined) return sessionSwitch ? "accept" : "user"
    const isDirectoryAccepted = isAutoAcceptingDirectory(directory)
    if (sessions.lineage.peek(sessionID)) return isDirectoryAccepted ? "accept" : "user"
    return isDirectoryAccepted || hasSwitchOn(switches.autoAccept, directory) ? "lineage" : "user"
  }

  function overrideOf(sessionID: string, directory: string) {
    return sessionOverride(switches.autoAccept, sessionLineage(sessions.peek, sessionID), directory)
  }

  function isAutoAccepting(sessionID: string, directory: string) {
    return overrideOf(sessionID, directory) ?? isAutoAcceptingDirectory(directory)
  }

  /**
   * Without a switch, uses the setting "allow" of the server. That is never stored, because it must end when the
   * setting changes. A rule {"*": "allow"} doesn't count: the server applies it itself, so any request is meant for the
   * user.
   */
  function isAutoAcceptingDirectory(directory: string) {
    const directorySwitch = switches.autoAccept[directoryAcceptKey(directory)]
    return directorySwitch ?? (sdk.protocolKind() === "v1" && settingOf(directory) === "allow")
  }

  function settingOf(directory: string): unknown {
    return sync.peek(directory, { bootstrap: false })[0].config.permission
  }

  function enableAutoAccept(sessionID: string, directory: string) {
    turnOnAutoAccept(sessionID, directory, () => setSessionSwitch(sessionID, directory, true))
  }

  function disableAutoAccept(sessionID: string, directory?: string) {
    setSessionSwitch(sessionID, directory, false)
  }

  function toggleAutoAccept(sessionID: string, directory: string) {
    if (isAutoAccepting(sessionID, directory)) disableAutoAccept(sessionID, directory)
    else enableAutoAccept(sessionID, directory)
  }

  function toggleAutoAcceptDirectory(directory: string) {
    const next = !isAutoAcceptingDirectory(directory)
    const store = () => update(({ autoAccept }) => (autoAccept[directoryAcceptKey(directory)] = next))
    if (next) turnOnAutoAccept(undefined, directory, store)
    else store()
  }

  function turnOnAutoAccept(sessionID: string | undefined, directory: string, store: () => void) {
    batch(() => {
      void approval.disable(sessionID, directory)
      store()
      responder.forgetFailures()
    })
    void listRequests(directory)
  }

  function setSessionSwitch(sessionID: string, directory: string | undefined, on: boolean) {
    update(({ autoAccept }) => {
      delete autoAccept[sessionID]
      autoAccept[directory ? sessionAcceptKey(sessionID, directory) : sessionID] = on
    })
  }

  /** Rejects if the server hasn't received the answer. Succeeds if the request was already answered elsewhere (404). */
  async function reply({ directory, ...answer }: Answer) {
    const request = { ...answer, location: directory ? { directory } : undefined }
    await sdk.api.permission
      .reply(request, { signal: AbortSignal.timeout(REPLY_TIMEOUT_MS) })
      .catch((error: unknown) => {
        if (serverErrorStatus(error) !== 404) throw error
      })
    sessions.dropRequest(answer.sessionID, answer.requestID)
  }

  function listAutomaticRequests() {
    const switchedOn = directories().filter((directory) => hasSwitchOn(switches.autoAccept, directory))
    for (const directory of new Set([...switchedOn, ...approval.directories()])) void listRequests(directory)
  }

  function listRequests(directory: string) {
    return sessions.activity
      .refresh(directory)
      .catch((error: unknown) => console.warn(`[permission] could not list the requests of ${directory}`, error))
  }

  return {
    ready,
    /** Whether the request is being answered automatically, so that the user must not be asked. */
    autoResponds(request: PermissionRequest, directory?: string) {
      const ask = askOf(request, directory)
      return ask !== undefined && responder.autoResponds(ask)
    },
    reply,
    isAutoAccepting,
    isAutoAcceptingDirectory,
    enableAutoAccept,
    disableAutoAccept,
    toggleAutoAccept,
    toggleAutoAcceptDirectory
  }
}

/** True for on, false for off. Without an entry, a session uses the switch of its parent session or directory. */
type AutoAccept = Record<string, boolean>

const sessionAcceptKey = (sessionID: string, directory: string) => `session:${sessionID}:${pathKey(directory)}`

const directoryAcceptKey = (directory: string) => `directory:${pathKey(directory)}`

/** Returns the switch of the session or its nearest ancestor. Older versions stored it under the session id alone. */
const sessionOverride = (switches: Readonly<AutoAccept>, lineage: readonly string[], directory: string) =>
  lineage.map((id) => switches[sessionAcceptKey(id, directory)] ?? switches[id]).find((on) => on !== undefined)

/** Whether auto-accept is on for the directory or one of its sessions. */
const hasSwitchOn = (switches: Readonly<AutoAccept>, directory: string) =>
  Object.entries(switches).some(([key, on]) => on && key.endsWith(`:${pathKey(directory)}`))

function migrateAutoAccept(stored: unknown) {
  if (!isRecord(stored) || stored["autoAccept"]) return stored
  return { ...stored, autoAccept: isRecord(stored["autoAcceptEdits"]) ? stored["autoAcceptEdits"] : {} }
}
