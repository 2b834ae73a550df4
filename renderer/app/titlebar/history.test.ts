/*
 * Replays short strings of steps on the pure history functions and compares the resulting stack,
 * with the current path in brackets. No router takes part: `walk` passes the new address to
 * `applyPath` itself.
 */
import { expect, test } from "vitest"
import { applyPath, backPath, forwardPath, replacePath, type RouteHistory } from "#renderer/app/titlebar/history.ts"

const exists = (path: string) => path !== "/closed"

/**
 * "<" and ">" go back and forward. "<!" goes back, and is redirected to the next path. A path after "=" replaces the
 * current one.
 */
function walk(steps: string) {
  let state: RouteHistory = { stack: [], index: 0 }
  for (const step of steps.split(" ")) {
    // `move` is undefined if there is nowhere to go, and the step then leaves the state as it is.
    const move = step.startsWith("<") ? backPath(state, exists) : step === ">" ? forwardPath(state, exists) : undefined
    // The limit of 4 keeps the overflow case short: after five paths, "/" and "/a" have been
    // dropped.
    if (step.startsWith("/")) state = applyPath(state, step, 4)
    else if (step.startsWith("=")) state = replacePath(state, step.slice(1))
    else if (move) state = step === "<!" ? move.state : applyPath(move.state, move.to, 4)
  }
  return state.stack.map((path, index) => (index === state.index ? `[${path}]` : path)).join(" ")
}

test.each([
  ["/ < >", "[/]"],
  ["/a", "/ [/a]"],
  ["/a /a /a#b", "/ /a [/a#b]"],
  ["/a /b < < >", "/ [/a] /b"],
  ["/a /b < /c", "/ /a [/c]"],
  ["/a /b <! /elsewhere", "/ [/a] /b"],
  ["/a /b <! /elsewhere /c", "/ /a [/c]"],
  ["=/a", "/ [/a]"],
  ["/a /b =/c <", "/ [/a] /c"],
  ["/a /b < =/c >", "/ /c [/b]"],
  ["/a /closed /b <", "/ [/a] /closed /b"],
  ["/a /closed /b < >", "/ /a /closed [/b]"],
  ["/a /closed /a <", "[/] /a /closed /a"],
  ["/a /b /c /d /e", "/b /c /d [/e]"]
])("the steps %s result in the history %s", (steps, history) => expect(walk(steps)).toBe(history))
