import { createMemoryHistory, MemoryRouter, type RouterProps } from "@solidjs/router"
import { createRoot, onCleanup, untrack } from "solid-js"
import { logFailure } from "#renderer/platform/log-failure.ts"
import type { Platform } from "#renderer/platform/platform.ts"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { persisted } from "#renderer/platform/storage/persisted.ts"
import { Persist } from "#renderer/platform/storage/target.ts"
import { continueDraftHref, routeOf } from "#renderer/state/route/address.ts"
import type { ServerKey } from "#renderer/sync/server/connection.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"

/** Creates a router that starts with the session for which the window was opened, or with its last address. */
export async function createDesktopMemoryRouter(platform: Platform) {
  const [last, update, ready] = createRoot(() =>
    persisted(Persist.window("address"), { url: "/", server: "" }, platform)
  )
  const [requestedRoute] = await Promise.all([
    platform.consumeSessionRoute?.().catch(logFailure("ask for the window's session")),
    ready.promise
  ])
  if (requestedRoute) update((draft) => (draft.url = requestedRoute))

  let isStart = true
  function DesktopMemoryRouter(props: RouterProps) {
    const history = createMemoryHistory()
    const server = useServer()
    const { general } = useSettings()
    // Addresses of the classic design don't contain the server.
    untrack(() => isStart && last.server && !general.newLayoutDesigns() && server.setActive(last.server))
    isStart = false
    history.set({ value: untrack(() => last.url), replace: true, scroll: false })
    onCleanup(history.listen((url) => update((draft) => Object.assign(draft, { url, server: server.chosenKey() }))))
    return <MemoryRouter {...props} history={history} />
  }

  const startOn = (server: ServerKey) =>
    update((draft) => Object.assign(draft, { url: startAddressOn(server, draft.url, draft.server), server }))

  return { router: DesktopMemoryRouter, startOn }
}

/**
 * Returns the start address after the user has switched to `server` because another one is down: the last address if it
 * is a session of that server, or else the start page, which takes along a draft. `fallback` is the server of addresses
 * that don't contain one.
 */
export function startAddressOn(server: ServerKey, address: string, fallback?: ServerKey) {
  const route = routeOf(address)
  if (route.type === "draft") return continueDraftHref(route.draftID)
  return route.type === "session" && (route.server ?? fallback) === server ? address : "/"
}
