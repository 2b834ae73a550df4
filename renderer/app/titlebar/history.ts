// Back and forward navigation in a window.

import { useBeforeLeave, useLocation, useNavigate } from "@solidjs/router"
import { createEffect, createSignal } from "solid-js"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { routeOf } from "#renderer/state/route/address.ts"
import { onSessionDeleted } from "#renderer/state/session/deleted.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import { isRouted } from "#renderer/state/tabs/window-tab.ts"

const MAX_TITLEBAR_HISTORY = 100

export interface RouteHistory {
  readonly stack: readonly string[]
  readonly index: number
  /** Set from the start of a navigation until the router has the new address. */
  readonly action?: "back" | "forward"
}

type PathTest = (path: string) => boolean

export function createRouteHistory() {
  const location = useLocation()
  const navigate = useNavigate()
  const tabs = useTabs()
  const { general } = useSettings()
  const [history, setHistory] = createSignal<RouteHistory>({ stack: [], index: 0 })

  // A redirect replaces its address in the history. Otherwise, going back to it would redirect again.
  let replaceFlags: boolean[] = []
  useBeforeLeave(({ options }) => void replaceFlags.push(options?.replace === true))

  createEffect(() => {
    const path = location.pathname + location.search + location.hash
    // Several navigations can have happened since the last run, for example a new address and its redirect.
    const apply = replaceFlags.length > 0 && replaceFlags.every(Boolean) ? replacePath : applyPath
    replaceFlags = []
    setHistory((state) => apply(state, path))
  })

  const [deleted, setDeleted] = createSignal<ReadonlySet<string>>(new Set())
  onSessionDeleted(({ id }) => setDeleted((ids) => new Set([...ids, id])))

  function exists(path: string) {
    const route = routeOf(path)
    if (route.type === "session") return !deleted().has(route.sessionId)
    if (route.type === "draft") return tabs.store.some((tab) => isRouted(tab, route))
    // The home page redirects to a new draft. With tabs, the address of a directory does too.
    return route.type !== "home" && !general.newLayoutDesigns()
  }

  function navigateTo(move: ReturnType<typeof backPath>) {
    if (!move) return
    setHistory(move.state)
    navigate(move.to)
  }

  return {
    canBack: () => backPath(history(), exists) !== undefined,
    canForward: () => forwardPath(history(), exists) !== undefined,
    back: () => navigateTo(backPath(history(), exists)),
    forward: () => navigateTo(forwardPath(history(), exists))
  }
}

/** Returns the same object if nothing changes. */
export function applyPath(state: RouteHistory, path: string, max = MAX_TITLEBAR_HISTORY): RouteHistory {
  const { stack, index, action } = state
  if (stack.length === 0) return historyAtEnd(path === "/" ? ["/"] : ["/", path])
  // Back and forward never add an entry, even if they end with a redirect.
  if (action) return { stack, index }
  return path === stack[index] ? state : pushPath(state, path, max)
}

export function replacePath(state: RouteHistory, path: string): RouteHistory {
  const { stack, index, action } = state
  if (action || stack.length === 0 || path === stack[index]) return applyPath(state, path)
  return { stack: stack.with(index, path), index }
}

export const backPath = (state: RouteHistory, exists: PathTest) => step(state, "back", exists)

export const forwardPath = (state: RouteHistory, exists: PathTest) => step(state, "forward", exists)

const pushPath = ({ stack, index }: RouteHistory, path: string, max: number) =>
  historyAtEnd([...stack.slice(0, index + 1), path].slice(-max))

const historyAtEnd = (stack: readonly string[]): RouteHistory => ({ stack, index: stack.length - 1 })

function step({ stack, index: from }: RouteHistory, action: "back" | "forward", exists: PathTest) {
  // Navigating to the current address would have no effect, and `action` would stay set.
  const leadsAway = (path: string) => path !== stack[from] && exists(path)
  const index =
    action === "back"
      ? stack.findLastIndex((path, at) => at < from && leadsAway(path))
      : stack.findIndex((path, at) => at > from && leadsAway(path))
  const to = stack[index]
  return to === undefined ? undefined : { state: { stack, index, action }, to }
}
