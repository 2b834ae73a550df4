import { createMemoryHistory, MemoryRouter, type RouterProps } from "@solidjs/router"
import { type Component, createRoot, onCleanup, untrack } from "solid-js"
import type { Platform } from "#renderer/platform/platform.ts"
import { persisted } from "#renderer/platform/storage/persisted.ts"
import { Persist } from "#renderer/platform/storage/target.ts"

/** A window has no address bar: its router starts at the session that it was opened for, or where it was last. */
export async function createDesktopMemoryRouter(platform: Platform): Promise<Component<RouterProps>> {
  const [last, update, ready] = createRoot(() => persisted(Persist.window("address"), { url: "/" }, platform))
  const [handed] = await Promise.all([
    platform.consumeSessionRoute?.().catch((error) => console.warn("Could not ask for the window's session", error)),
    ready.promise
  ])
  const remember = (url: string) => update((draft) => (draft.url = url))
  if (handed) remember(handed)

  return function DesktopMemoryRouter(props) {
    const history = createMemoryHistory()
    history.set({ value: untrack(() => last.url), replace: true, scroll: false })
    onCleanup(history.listen(remember))
    return <MemoryRouter {...props} history={history} />
  }
}
