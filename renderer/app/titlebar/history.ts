// Back and forward over the addresses that this window has shown.

import { useLocation, useNavigate } from "@solidjs/router"
import { createEffect, createSignal } from "solid-js"

export const MAX_TITLEBAR_HISTORY = 100

export interface RouteHistory {
  readonly stack: readonly string[]
  readonly index: number
  /** Set from the start of a move until its address arrives. */
  readonly action?: "back" | "forward"
}

export function createRouteHistory() {
  const [location, navigate] = [useLocation(), useNavigate()]
  const [history, setHistory] = createSignal<RouteHistory>({ stack: [], index: 0 })

  createEffect(() => {
    const path = location.pathname + location.search + location.hash
    setHistory((state) => applyPath(state, path))
  })

  function follow(move: ReturnType<typeof backPath>) {
    if (!move) return
    setHistory(move.state)
    navigate(move.to)
  }

  return {
    canBack: () => backPath(history()) !== undefined,
    canForward: () => forwardPath(history()) !== undefined,
    back: () => follow(backPath(history())),
    forward: () => follow(forwardPath(history()))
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

export const backPath = (state: RouteHistory) => step(state, "back", state.index - 1)

export const forwardPath = (state: RouteHistory) => step(state, "forward", state.index + 1)

const pushPath = ({ stack, index }: RouteHistory, path: string, max: number) =>
  endingIn([...stack.slice(0, index + 1), path].slice(-max))

const endingIn = (stack: readonly string[]): RouteHistory => ({ stack, index: stack.length - 1 })

function step({ stack }: RouteHistory, action: "back" | "forward", index: number) {
  const to = stack[index]
  return to === undefined ? undefined : { state: { stack, index, action }, to }
}
