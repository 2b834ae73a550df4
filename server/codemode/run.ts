// Runs a script: starts its process, makes its tool calls, and builds the result.

import { Cause, Effect, Exit, FiberMap, identity, Queue, Semaphore } from "effect"
import type { Diagnostic } from "#server/codemode/diagnostic.ts"
import { normalizeError } from "#server/codemode/normalize.ts"
import { truncateLogs } from "#server/codemode/output.ts"
import { startClock } from "#server/codemode/time-limit.ts"
import type { makeToolProxy } from "#server/codemode/tool/proxy.ts"
import type { CallOutcome, HostMessage, ScriptEnd } from "#server/codemode/worker/message.ts"
import { prepareProcess, takeProcess } from "#server/codemode/worker/process.ts"

/** Limits that are not set don't apply. */
export interface ExecutionLimits {
  readonly timeoutMs?: number
  readonly maxToolCalls?: number
  /** For the value and the log together. */
  readonly maxOutputBytes?: number
}

/** The model reads the members in this order. */
type ExecutionResult = (
  | { readonly ok: true; readonly value: unknown }
  | { readonly ok: false; readonly error: Diagnostic }
) & {
  readonly logs?: readonly string[]
  readonly truncated?: true
  readonly toolCalls: readonly { readonly name: string }[]
}

type ToolProxy = ReturnType<typeof makeToolProxy>

const MAX_PARALLEL_CALLS = 8

/** Never fails. Errors are part of the result, which the model reads. */
export const executeWithLimits = Effect.fn("CodeMode.execute")(function* (
  code: string,
  proxy: ToolProxy,
  limits: ExecutionLimits
) {
  if (code.trim() === "")
    return {
      ok: false,
      error: { kind: "ParseError", message: "Code cannot be empty." },
      toolCalls: []
    } as ExecutionResult

  const { maxOutputBytes = Infinity } = limits
  const log = { lines: [] as string[], total: 0 }
  const scriptEnd = yield* Effect.scoped(runScript(code, proxy, limits, log))

  const logs = truncateLogs(log.lines, log.total, maxOutputBytes - (scriptEnd.ok ? scriptEnd.output.bytes : 0))
  return {
    ...(scriptEnd.ok ? { ok: true, value: scriptEnd.output.value } : scriptEnd),
    ...(logs.lines.length > 0 && { logs: logs.lines }),
    ...((logs.isCut || (scriptEnd.ok && scriptEnd.output.isCut)) && { truncated: true }),
    toolCalls: proxy.calls
  } as ExecutionResult
})

const runScript = Effect.fnUntraced(function* (
  code: string,
  { names, invoke }: ToolProxy,
  { timeoutMs, maxOutputBytes = Infinity }: ExecutionLimits,
  log: { readonly lines: string[]; total: number }
) {
  const messages = yield* Queue.unbounded<Exclude<HostMessage, { type: "log" }> | { readonly type: "timeout" }>()
  const calls = yield* FiberMap.make<number>()
  const permits = yield* Semaphore.make(MAX_PARALLEL_CALLS)
  // The script ends before its tool calls are interrupted, so that it doesn't see them fail.
  const script = yield* Effect.acquireRelease(Effect.sync(takeProcess), (script) =>
    Effect.sync(() => {
      script.kill()
      prepareProcess()
    })
  )
  if (!(yield* Effect.promise(() => script.isReady))) return startFailure
  script.listen((message) => {
    if (message.type === "log") log.total = log.lines.push(message.line)
    else Queue.offerUnsafe(messages, message)
    if (message.type === "end") log.total = Math.max(log.total, message.loggedLines)
  })
  script.send({ type: "start", code, names, maxOutputBytes })
  const withTimeLimit =
    timeoutMs === undefined ? identity : yield* startClock(timeoutMs, Queue.offer(messages, { type: "timeout" }))

  for (;;) {
    const message = yield* Queue.take(messages)
    switch (message.type) {
      case "end":
        return message.end
      case "timeout":
        // Waits for log messages that are still on their way.
        yield* Effect.promise(() => script.stop())
        return timeoutResult(timeoutMs!)
      case "cancel":
        // In the background, because a tool may take some time to end, and the script's other calls go on.
        yield* Effect.forkScoped(FiberMap.remove(calls, message.call))
        break
      case "call": {
        const { call, path, args } = message
        const work = permits.withPermit(withTimeLimit(invoke(path, args)))
        const reportedWork = Effect.onExit(work, (exit) =>
          Effect.sync(() => script.send({ type: "ended", call, outcome: outcomeOf(exit) }))
        )
        yield* FiberMap.run(calls, call, reportedWork)
      }
    }
  }
})

function outcomeOf(exit: Exit.Exit<unknown, unknown>): CallOutcome {
  if (Exit.isSuccess(exit)) return { status: "fulfilled", value: exit.value }
  if (Cause.hasInterruptsOnly(exit.cause)) return { status: "cancelled" }
  return { status: "rejected", error: normalizeError(Cause.squash(exit.cause)) }
}

const timeoutResult = (timeoutMs: number): ScriptEnd => ({
  ok: false,
  error: { kind: "TimeoutExceeded", message: `Execution timed out after ${timeoutMs}ms.` }
})

const startFailure: ScriptEnd = {
  ok: false,
  error: { kind: "ExecutionFailure", message: "The process that runs scripts could not be started." }
}
