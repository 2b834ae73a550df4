// One run of a script: its process, its tool calls, and the record that they end in.

import { Cause, Effect, Exit, FiberMap, Queue, Semaphore } from "effect"
import { type Diagnostic } from "#server/codemode/diagnostic.ts"
import { normalizeError } from "#server/codemode/normalize.ts"
import { boundLogs } from "#server/codemode/output.ts"
import { type makeToolProxy } from "#server/codemode/tool/proxy.ts"
import { type CallOutcome, type HostMessage, type ScriptEnd } from "#server/codemode/worker/message.ts"
import { prepareProcess, takeProcess } from "#server/codemode/worker/process.ts"

/** A limit that is left out does not hold. */
export interface ExecutionLimits {
  readonly timeoutMs?: number
  readonly maxToolCalls?: number
  /** Of the value and the log together. */
  readonly maxOutputBytes?: number
}

/** In the order in which the model reads it. */
type ExecutionResult = (
  | { readonly ok: true; readonly value: unknown }
  | { readonly ok: false; readonly error: Diagnostic }
) & {
  readonly logs?: ReadonlyArray<string>
  readonly truncated?: true
  readonly toolCalls: ReadonlyArray<{ readonly name: string }>
}

type ToolProxy = ReturnType<typeof makeToolProxy>

const MAX_PARALLEL_CALLS = 8

/** Fails never: whatever happens to the script, the model reads it in the result. */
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

  const { timeoutMs, maxOutputBytes = Infinity } = limits
  const log = { lines: [] as string[], total: 0 }
  const script = Effect.scoped(runScript(code, proxy, maxOutputBytes, log))
  const end = yield* timeoutMs === undefined
    ? script
    : Effect.timeoutOrElse(script, { duration: timeoutMs, orElse: () => Effect.succeed(timedOut(timeoutMs)) })

  const logs = boundLogs(log.lines, log.total, maxOutputBytes - (end.ok ? end.output.bytes : 0))
  return {
    ...(end.ok ? { ok: true, value: end.output.value } : end),
    ...(logs.lines.length > 0 && { logs: logs.lines }),
    ...((logs.isCut || (end.ok && end.output.isCut)) && { truncated: true }),
    toolCalls: proxy.calls
  } as ExecutionResult
})

const runScript = Effect.fnUntraced(function* (
  code: string,
  { names, invoke }: ToolProxy,
  maxOutputBytes: number,
  log: { readonly lines: string[]; total: number }
) {
  const messages = yield* Queue.unbounded<Exclude<HostMessage, { type: "log" }>>()
  const calls = yield* FiberMap.make<number>()
  const permits = yield* Semaphore.make(MAX_PARALLEL_CALLS)
  // Ends before the calls do: a script that is stopped must not see them fail.
  const script = yield* Effect.acquireRelease(Effect.sync(takeProcess), (script, exit) =>
    Effect.promise(async () => {
      // What it has logged before it was stopped may still be on its way.
      if (Exit.isFailure(exit)) await script.stop()
      script.kill()
      prepareProcess()
    })
  )
  script.listen((message) => {
    if (message.type === "log") log.total = log.lines.push(message.line)
    else Queue.offerUnsafe(messages, message)
    if (message.type === "end") log.total = Math.max(log.total, message.loggedLines)
  })
  script.send({ type: "start", code, names, maxOutputBytes })

  for (;;) {
    const message = yield* Queue.take(messages)
    if (message.type === "end") return message.end
    const { call } = message
    if (message.type === "cancel") yield* FiberMap.remove(calls, call)
    else {
      const work = permits.withPermit(invoke(message.path, message.args))
      const reported = Effect.onExit(work, (exit) =>
        Effect.sync(() => script.send({ type: "ended", call, outcome: outcomeOf(exit) }))
      )
      yield* FiberMap.run(calls, call, reported)
    }
  }
})

function outcomeOf(exit: Exit.Exit<unknown, unknown>): CallOutcome {
  if (Exit.isSuccess(exit)) return { status: "fulfilled", value: exit.value }
  if (Cause.hasInterruptsOnly(exit.cause)) return { status: "cancelled" }
  return { status: "rejected", error: normalizeError(Cause.squash(exit.cause)) }
}

const timedOut = (timeoutMs: number): ScriptEnd => ({
  ok: false,
  error: { kind: "TimeoutExceeded", message: `Execution timed out after ${timeoutMs}ms.` }
})
