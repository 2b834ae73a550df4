// `Promise.all` and the other static methods. All calls are already running, so these only wait for them.

import type { Node } from "acorn"
import { InterpreterRuntimeError, ProgramThrow } from "#server/codemode/diagnostic.ts"
import { spreadItems } from "#server/codemode/interpreter/callback.ts"
import type { ToolCalls } from "#server/codemode/interpreter/tool-calls.ts"
import {
  newObject,
  type PromiseMethodReference,
  SandboxPromise,
  type Value
} from "#server/codemode/interpreter/value.ts"
import { caughtErrorValue } from "#server/codemode/normalize.ts"

/**
 * Each method but `race` waits in the order of the array, so results line up with the inputs
 * whatever order the calls finish in.
 */
export function invokePromiseMethod(
  calls: ToolCalls,
  { name }: PromiseMethodReference,
  [value]: Value[],
  node: Node
): Value {
  switch (name) {
    case "resolve":
      // A promise is handed back as the same object; a plain value becomes a promise that is
      // already fulfilled.
      return asPromise(value)
    case "reject":
      // The reason is wrapped in `ProgramThrow`, whose `value` a catch clause later receives
      // unchanged.
      return new SandboxPromise({ outcome: { status: "rejected", error: new ProgramThrow(value) } })
    case "all":
      // The first wait that throws ends the `map`. With several rejections, the one earliest in
      // the array is thrown, not the one earliest in time.
      return promisesOf(value, name, node).map((promise) => calls.waitForValue(promise, node))
    case "allSettled":
      return promisesOf(value, name, node).map((promise) => settledResultOf(calls, promise, node))
    case "race":
      return race(calls, promisesOf(value, name, node), node)
  }
}

const asPromise = (value: Value) =>
  value instanceof SandboxPromise ? value : new SandboxPromise({ outcome: { status: "fulfilled", value } })

function promisesOf(value: Value, name: string, node: Node) {
  // Whatever can be spread is accepted, so `Promise.all("ab")` gives ["a", "b"]. Only a value that
  // isn't iterable gives undefined here; an empty array goes on and yields an empty result.
  const promises = spreadItems(value)?.map(asPromise)
  if (!promises) {
    throw new InterpreterRuntimeError(
      `Promise.${name} expects an array of promises or plain values ` +
        `(e.g. Promise.${name}(items.map((item) => tools.ns.tool(item)))).`,
      node
    )
  }
  // Rejections are handled by whoever awaits the combined result, so `drain` must not report them.
  for (const promise of promises) promise.isHandled = true
  return promises
}

function settledResultOf(calls: ToolCalls, promise: SandboxPromise, node: Node) {
  try {
    // The wait is inside the `try` of a single promise, so one rejection becomes an entry of the
    // result and the remaining promises are still waited for.
    return Object.assign(newObject(), { status: "fulfilled", value: calls.waitForValue(promise, node) })
  } catch (failure) {
    return Object.assign(newObject(), { status: "rejected", reason: caughtErrorValue(failure) })
  }
}

/** Unlike in JavaScript, the calls that lose are cancelled. */
function race(calls: ToolCalls, promises: SandboxPromise[], node: Node) {
  if (promises.length === 0)
    throw new InterpreterRuntimeError(
      "Promise.race([]) would never settle; provide at least one promise or value.",
      node
    )
  // Returns the promise, not its value, so that the loop can compare by identity. If the same
  // promise is listed twice, neither entry cancels it.
  const winner = calls.waitForFirst(promises)
  for (const promise of promises) if (promise !== winner) calls.cancel(promise)
  // Comes after the cancelling because it throws if the winner was rejected; the losers are
  // cancelled in that case too.
  return calls.waitForValue(winner, node)
}
