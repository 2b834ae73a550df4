// Handles a script's tool calls in the server: finds the tool, validates the input, counts the call, and copies the
// result.

import { Cause, Effect, Exit, Schema } from "effect"
import type { JsonRecord } from "#common/json.ts"
import { copyIn } from "#server/codemode/boundary.ts"
import { ToolError, ToolRuntimeError } from "#server/codemode/diagnostic.ts"
import { type SearchIndex, searchTool } from "#server/codemode/tool/search.ts"
import { type DataSchema, isToolDefinition, namesOf, resolveTool, type ToolTree } from "#server/codemode/tool/tree.ts"
import { errorMessage } from "#server/runtime/error/text.ts"

interface CallStart {
  /** The position among all calls of the script. */
  readonly index: number
  readonly name: string
  readonly input: unknown
}

interface CallEnd extends CallStart {
  readonly durationMs: number
  readonly outcome: "success" | "failure"
  readonly message?: string
}

/** The call waits for these functions. */
export interface CallObservers {
  readonly onToolCallStart?: (call: CallStart) => Effect.Effect<void>
  readonly onToolCallEnd?: (call: CallEnd) => Effect.Effect<void>
}

interface ProxyOptions extends CallObservers {
  readonly tools: ToolTree
  readonly index: SearchIndex
  readonly maxToolCalls?: number | undefined
}

/** Each script has its own proxy. */
export function makeToolProxy(options: ProxyOptions) {
  const { maxToolCalls = Infinity, onToolCallStart, onToolCallEnd } = options
  const tools: ToolTree = { ...options.tools, $codemode: { search: searchTool(options.index) } }
  const calls: { readonly name: string }[] = []

  /** The arguments are plain data, copied when the script made the call. */
  const invoke = Effect.fnUntraced(function* (path: readonly string[], args: readonly unknown[]) {
    const name = path.join(".")
    const { input, run, output } = yield* prepareCall(path, args)

    if (calls.length >= maxToolCalls) {
      const message = `Execution exceeded its tool-call limit of ${maxToolCalls}.`
      return yield* Effect.fail(new ToolRuntimeError("ToolCallLimitExceeded", message))
    }
    const call = { index: calls.push({ name }) - 1, name, input }
    if (onToolCallStart) yield* onToolCallStart(call)

    const startedMs = performance.now()
    const work = Effect.flatMap(run, (result) => validateResult(name, result, output))
    if (!onToolCallEnd) return yield* work
    return yield* Effect.onExit(work, (exit) => {
      if (Exit.isFailure(exit) && Cause.hasInterruptsOnly(exit.cause)) return Effect.void
      const end = { ...call, durationMs: performance.now() - startedMs }
      if (Exit.isSuccess(exit)) return onToolCallEnd({ ...end, outcome: "success" })
      return onToolCallEnd({ ...end, outcome: "failure", message: errorMessage(Cause.squash(exit.cause)) })
    })
  })

  /** Finds the tool and validates the arguments. Calls that fail here are not counted. */
  const prepareCall = Effect.fnUntraced(function* (path: readonly string[], args: readonly unknown[]) {
    const name = path.join(".")
    const tool = yield* Effect.try({
      try: () => resolveTool(tools, path),
      catch: (error) => error as ToolRuntimeError
    })
    if (!isToolDefinition(tool)) {
      return { input: args, output: undefined, run: asToolError(Effect.promise(async () => tool(...args))) }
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
    return { input, output: tool.output, run: asToolError(tool.run(input)) }
  })

  return { names: namesOf(tools), calls, invoke }
}

/** Converts every failure of a tool to an error that the script can catch. Cancelled calls are not affected. */
const asToolError = <A>(run: Effect.Effect<A, unknown>): Effect.Effect<A, ToolError> =>
  Effect.catchCause(run, (cause) =>
    Effect.fail(
      new ToolError(Cause.hasInterruptsOnly(cause) ? "The tool was interrupted." : errorMessage(Cause.squash(cause)))
    )
  )

/**
 * Validates and copies the result. The script doesn't see the reason for a failure, because it can't do anything about
 * it.
 */
const validateResult = Effect.fnUntraced(function* (name: string, result: unknown, output: DataSchema | undefined) {
  const invalid = () => new ToolRuntimeError("InvalidToolOutput", `Invalid output from tool '${name}'.`)
  const decoded = output === undefined ? result : yield* Effect.mapError(decode(output, result), invalid)
  return yield* Effect.try({ try: () => copyIn(decoded, `Result from tool '${name}'`), catch: invalid })
})

/** Returns the decoded data, or fails with a description of the errors. */
const decode = (schema: DataSchema, data: unknown): Effect.Effect<unknown, string> =>
  Schema.isSchema(schema)
    ? Effect.mapError(Schema.decodeUnknownEffect(schema)(data, { errors: "all" }), ({ message }) => message)
    : Effect.flatMap(compileSchema(schema), (findFault) => {
        const fault = findFault(data)
        return fault === undefined ? Effect.succeed(data) : Effect.fail(fault)
      })

type FindFault = (data: unknown) => string | undefined

const compiledSchemas = new WeakMap<JsonRecord, FindFault>()

const compileSchema = (schema: JsonRecord) =>
  Effect.gen(function* () {
    const known = compiledSchemas.get(schema)
    if (known) return known
    const { AjvJsonSchemaValidator } = yield* Effect.promise(() => import("@modelcontextprotocol/sdk/validation/ajv"))
    let findFault: FindFault = () => undefined
    try {
      const validate = new AjvJsonSchemaValidator().getValidator(schema)
      findFault = (data) => validate(data).errorMessage
    } catch {
      // The library can't compile this schema, so only the tool's own server validates the data.
    }
    compiledSchemas.set(schema, findFault)
    return findFault
  })
