// The connection to smart approval, with which the desktop app reviews and answers the requests of chosen sessions.

import { batch } from "solid-js"
import type { PermissionRequest } from "#common/records/permission.ts"
import { pathKey } from "#renderer/kit/path-key.ts"
import { createState } from "#renderer/kit/state.ts"
import { listenTo, sendEvent } from "#renderer/platform/event/window.ts"
import type { SmartApproval } from "#renderer/platform/platform.ts"

interface ApprovalScope {
  sessionID: string
  directory: string
}

/**
 * Tracks the sessions with smart approval as a reactive set of scopes, which window events fill
 * and `disable` or `dispose` empties. The caller must call `dispose`, since no cleanup is
 * registered here.
 */
export function createApprovalConnection(options: {
  serverURL: string
  bridge: () => SmartApproval | undefined
  onEnabled: (scope: ApprovalScope) => void
}) {
  const { bridge } = options
  const [scopes, update] = createState<Record<string, ApprovalScope>>({})
  const isEnabled = (sessionID: string, directory: string) => scopeKey(sessionID, directory) in scopes

  const stopListening = listenTo("quorvel:approval-mode", (mode) => {
    // Other servers' events are ignored. A slash at the end of either URL makes no difference.
    if (mode.serverURL.replace(/\/$/, "") !== options.serverURL.replace(/\/$/, "")) return
    const { sessionID, directory } = mode
    if (!mode.enabled) return update((draft) => delete draft[scopeKey(sessionID, directory)])
    // Without the bridge no request could be reviewed, so only switching off has an effect then.
    if (!bridge()) return
    // Effects run after both steps, so none sees the new scope before `onEnabled` has been called.
    batch(() => {
      update((draft) => (draft[scopeKey(sessionID, directory)] = { sessionID, directory }))
      options.onEnabled({ sessionID, directory })
    })
  })

  /** Rejects if the request was not reviewed. Resolves whatever the result of the review is. */
  async function review(request: PermissionRequest, directory: string) {
    sendEvent("quorvel:approval-started", request)
    try {
      const isReviewed = await bridge()?.review(request.sessionID, directory, request.id)
      // Also thrown when there is no bridge, as the result is undefined then.
      if (!isReviewed) throw new Error("Smart approval is not on in the desktop")
    } finally {
      sendEvent("quorvel:approval-updated", request)
    }
  }

  /** Turns smart approval off. Omitted arguments match all sessions or directories. */
  async function disable(sessionID?: string, directory?: string) {
    const switchRequests = switchOff(sessionID, directory)
    // With nothing to switch off there is no wait, and the event is sent synchronously.
    if (switchRequests.length > 0) await Promise.all(switchRequests)
    sendEvent("quorvel:approval-updated", undefined)
  }

  function switchOff(sessionID?: string, directory?: string) {
    return Object.entries(scopes).flatMap(([key, scope]) => {
      // An omitted argument is filled in from the scope itself and thus matches.
      if (key !== scopeKey(sessionID ?? scope.sessionID, directory ?? scope.directory)) return []
      update((draft) => delete draft[key])
      // The scope is already gone from the state at this point. A failure is logged here, so
      // `Promise.all` doesn't reject because of it.
      return bridge()?.setMode(scope.sessionID, scope.directory, false).catch(logApprovalFailure("it stayed on")) ?? []
    })
  }

  function dispose() {
    stopListening()
    void Promise.all(switchOff())
  }

  return {
    isEnabled,
    review,
    disable,
    dispose,
    directories: () => Object.values(scopes).map((scope) => scope.directory)
  }
}

/**
 * Encoding the pair as JSON keeps its two parts distinct whatever characters they contain.
 */
const scopeKey = (sessionID: string, directory: string) => JSON.stringify([sessionID, pathKey(directory)])

const logApprovalFailure = (what: string) => (error: unknown) => console.warn(`[smart approval] ${what}`, error)
