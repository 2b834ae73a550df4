// Back and forward over the addresses that this window has shown.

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
  /** Set from the start of a move until its address arrives. */
  readonly action?: "back" | "forward"
}

type PathTest = (path: string) => boolean

export function createRouteHistory() {
  const [location, navigate, tabs, { general }] = [useLocation(), useNavigate(), useTabs(), useSettings()]
  const [history, setHistory] = createSignal<RouteHistory>({ stack: [], index: 0 })

  // An address that leads on puts the next one in its place. As an entry it would lead on again at each step back.
  let replacing: boolean[] = []
  useBeforeLeave(({ options }) => void replacing.push(options?.replace === true))

  createEffect(() => {
    const path = location.pathname + location.search + location.hash
    // Several may have come since the last time: a new address leads on at once.
    const apply = replacing.length > 0 && replacing.every(Boolean) ? replacePath : applyPath
    replacing = []
    setHistory((state) => apply(state, path))
  })

  const [deleted, setDeleted] = createSignal<ReadonlySet<string>>(new Set())
  onSessionDeleted(({ id }) => setDeleted((ids) => new Set([...ids, id])))

  function exists(path: string) {
    const route = routeOf(path)
    if (route.type === "session") return !deleted().has(route.sessionId)
    if (route.type === "draft") return tabs.store.some((tab) => isRouted(tab, route))
    // The start page leads on, to a new draft. Beside tabs, so does the address of a folder's next conversation.
    return route.type !== "home" && !general.newLayoutDesigns()
  }

  function follow(move: ReturnType<typeof backPath>) {
    if (!move) return
    setHistory(move.state)
    navigate(move.to)
  }

  return {
    canBack: () => backPath(history(), exists) !== undefined,
    canForward: () => forwardPath(history(), exists) !== undefined,
    back: () => follow(backPath(history(), exists)),
    forward: () => follow(forwardPath(history(), exists))
  }
}

/** Answers `state` itself when nothing changes. */
export function applyPath(state: RouteHistory, path: string, max = MAX_TITLEBAR_HISTORY): RouteHistory {
  const { stack, index, action } = state
  if (stack.length === 0) return endingIn(path === "/" ? ["/"] : ["/", path])
  // Wherever a move ends, also after a redirect, it is no new entry.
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
  endingIn([...stack.slice(0, index + 1), path].slice(-max))

const endingIn = (stack: readonly string[]): RouteHistory => ({ stack, index: stack.length - 1 })

function step({ stack, index: from }: RouteHistory, action: "back" | "forward", exists: PathTest) {
  // A move to the present address would never arrive.
  const leadsAway = (path: string) => path !== stack[from] && exists(path)
  const index =
    action === "back"
      ? stack.findLastIndex((path, at) => at < from && leadsAway(path))
      : stack.findIndex((path, at) => at > from && leadsAway(path))
  const to = stack[index]
  return to === undefined ? undefined : { state: { stack, index, action }, to }
}
