import { createMemoryHistory, MemoryRouter, type RouterProps } from "@solidjs/router"
import { type Component, createRoot, onCleanup, untrack } from "solid-js"
import type { Platform } from "#renderer/platform/platform.ts"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { persisted } from "#renderer/platform/storage/persisted.ts"
import { Persist } from "#renderer/platform/storage/target.ts"
import { useServer } from "#renderer/sync/server/list/list.ts"

/** A window has no address bar: its router starts at the session that it was opened for, or where it was last. */
export async function createDesktopMemoryRouter(platform: Platform): Promise<Component<RouterProps>> {
  const [last, update, ready] = createRoot(() =>
    persisted(Persist.window("address"), { url: "/", server: "" }, platform)
  )
  const [handed] = await Promise.all([
    platform.consumeSessionRoute?.().catch((error) => console.warn("Could not ask for the window's session", error)),
    ready.promise
  ])
  if (handed) update((draft) => (draft.url = handed))

  let isStart = true
  return function DesktopMemoryRouter(props) {
    const [history, server, { general }] = [createMemoryHistory(), useServer(), useSettings()]
    // A classic address doesn't name the server that it is read on.
    untrack(() => isStart && last.server && !general.newLayoutDesigns() && server.setActive(last.server))
    isStart = false
    history.set({ value: untrack(() => last.url), replace: true, scroll: false })
    onCleanup(history.listen((url) => update((draft) => Object.assign(draft, { url, server: server.chosen() }))))
    return <MemoryRouter {...props} history={history} />
  }
}
