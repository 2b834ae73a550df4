import { useNavigate } from "@solidjs/router"
import { onCleanup } from "solid-js"
import { base64Encode } from "#renderer/platform/base64.ts"
import type { ServerScope } from "#renderer/platform/scope.ts"
import { sessionHref } from "#renderer/state/route/address.ts"
import { useActiveServer } from "#renderer/state/route/servers.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import type { ServerKey } from "#renderer/sync/server/connection.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"

export type NotifyingWindow = ReturnType<typeof createNotifyingWindow>

/** The state of this window for notifications: the open session, and whether the window may notify. */
export function createNotifyingWindow(key: ServerKey, scope: ServerScope) {
  const server = useServer()
  const tabs = useTabs()
  const activeServer = useActiveServer()
  const navigate = useNavigate()

  function shownSession() {
    const route = tabs.route()
    return route.type === "session" && activeServer() === key ? route.sessionId : undefined
  }

  function openSession(directory: string, sessionID: string | undefined) {
    server.setActive(key)
    navigate(sessionID ? sessionHref(key, sessionID) : directory === "global" ? "/" : `/${base64Encode(directory)}`)
  }

  return { shownSession, openSession, mayNotify: electNotifyingWindow(scope) }
}

/**
 * All windows receive a server's events, but only one may record them and play sounds: the one that was focused last.
 * Returns a function that tells whether it is this window.
 */
function electNotifyingWindow(scope: ServerScope) {
  // Browsers provide no locks to pages from another computer over plain HTTP.
  if (!navigator.locks) return () => true
  let controller = new AbortController()
  let hasLock = false

  function requestLock(steal: boolean) {
    controller.abort()
    controller = new AbortController()
    const { signal } = controller
    const holdLock = () =>
      new Promise((release) => {
        if (signal.aborted) return release(undefined)
        hasLock = true
        signal.addEventListener("abort", release)
      })
    // Rejects when another window steals the lock. This window then waits for it again.
    navigator.locks.request(`attention:${scope}`, steal ? { steal } : { signal }, holdLock).catch((error: unknown) => {
      if (signal.aborted) return
      hasLock = !(error instanceof DOMException && error.name === "AbortError")
      if (hasLock) console.warn("[notification] no lock, so every window rings", error)
      else requestLock(false)
    })
  }

  const onFocus = () => hasLock || requestLock(true)
  function releaseLock() {
    controller.abort()
    hasLock = false
  }
  requestLock(document.hasFocus())
  addEventListener("focus", onFocus)
  // Gives up the lock before the page is closed, when it could no longer react.
  addEventListener("pagehide", releaseLock)
  onCleanup(() => {
    removeEventListener("focus", onFocus)
    removeEventListener("pagehide", releaseLock)
    releaseLock()
  })
  return () => hasLock
}
