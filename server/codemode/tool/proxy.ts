// What a script's tool calls meet in the server: the tool is found, its input checked, the call counted, its answer copied.

import { Cause, Effect, Exit } from "effect"
import { copyIn } from "#server/codemode/boundary.ts"
import { ToolError, ToolRuntimeError } from "#server/codemode/diagnostic.ts"
import { decode } from "#server/codemode/tool/decode.ts"
import { type SearchIndex, searchTool } from "#server/codemode/tool/search.ts"
import { type DataSchema, isToolDefinition, namesOf, resolveTool, type ToolTree } from "#server/codemode/tool/tree.ts"
import { errorMessage } from "#server/runtime/error/text.ts"

interface CallStart {
  /** The place of the call among all of the script. */
  readonly index: number
  readonly name: string
  readonly input: unknown
}

interface CallEnd extends CallStart {
  readonly durationMs: number
  readonly outcome: "success" | "failure"
  readonly message?: string
}

/** The call waits for them. */
export interface CallObservers {
  readonly onToolCallStart?: (call: CallStart) => Effect.Effect<void>
  readonly onToolCallEnd?: (call: CallEnd) => Effect.Effect<void>
}

interface ProxyOptions extends CallObservers {
  readonly tools: ToolTree
  readonly index: SearchIndex
  readonly maxToolCalls?: number | undefined
}

/** Serves one script. */
export function makeToolProxy(options: ProxyOptions) {
  const { maxToolCalls = Infinity, onToolCallStart, onToolCallEnd } = options
  const tools: ToolTree = { ...options.tools, $codemode: { search: searchTool(options.index) } }
  const calls: { readonly name: string }[] = []

  /** The arguments are plain data, as they were when the script made the call. */
  const invoke = Effect.fnUntraced(function* (path: readonly string[], args: readonly unknown[]) {
    const name = path.join(".")
    const { input, run, output } = yield* prepare(path, args)

    if (calls.length >= maxToolCalls) {
      const message = `Execution exceeded its tool-call limit of ${maxToolCalls}.`
      return yield* Effect.fail(new ToolRuntimeError("ToolCallLimitExceeded", message))
    }
    const call = { index: calls.push({ name }) - 1, name, input }
    if (onToolCallStart) yield* onToolCallStart(call)

    const startedMs = performance.now()
    const work = Effect.flatMap(run, (answer) => accept(name, answer, output))
    if (!onToolCallEnd) return yield* work
    return yield* Effect.onExit(work, (exit) => {
      if (Exit.isFailure(exit) && Cause.hasInterruptsOnly(exit.cause)) return Effect.void
      const end = { ...call, durationMs: performance.now() - startedMs }
      if (Exit.isSuccess(exit)) return onToolCallEnd({ ...end, outcome: "success" })
      return onToolCallEnd({ ...end, outcome: "failure", message: errorMessage(Cause.squash(exit.cause)) })
    })
  })

  /** Nothing of it counts as a call yet. */
  const prepare = Effect.fnUntraced(function* (path: readonly string[], args: readonly unknown[]) {
    const name = path.join(".")
    const tool = yield* Effect.try({
      try: () => resolveTool(tools, path),
      catch: (error) => error as ToolRuntimeError
    })
    if (!isToolDefinition(tool)) {
      return { input: args, output: undefined, run: hostFailure(Effect.promise(async () => tool(...args))) }
    }
    if (args.length !== 1) {
      return yield* Effect.fail(
        new ToolRuntimeError("InvalidToolInput", `Tool '${name}' expects exactly one input object.`)
      )
    }
    const input = yield* Effect.mapError(
      decode(tool.input, args[0]),
      (fault) => new ToolRuntimeError("InvalidToolInput", `Invalid input for tool '${name}': ${fault}`)
    )
    return { input, output: tool.output, run: hostFailure(tool.run(input)) }
  })

  return { names: namesOf(tools), calls, invoke }
}

/** Whatever way a tool fails, the script can catch it. A call that is cancelled from outside never gets here. */
const hostFailure = <A>(run: Effect.Effect<A, unknown>): Effect.Effect<A, ToolError> =>
  Effect.catchCause(run, (cause) =>
    Effect.fail(
      new ToolError(Cause.hasInterruptsOnly(cause) ? "The tool was interrupted." : errorMessage(Cause.squash(cause)))
    )
  )

/** Why an answer can't be used is the tool's business, not the script's. */
const accept = Effect.fnUntraced(function* (name: string, answer: unknown, output: DataSchema | undefined) {
  const invalid = () => new ToolRuntimeError("InvalidToolOutput", `Invalid output from tool '${name}'.`)
  const decoded = output === undefined ? answer : yield* Effect.mapError(decode(output, answer), invalid)
  return yield* Effect.try({ try: () => copyIn(decoded, `Result from tool '${name}'`), catch: invalid })
})
