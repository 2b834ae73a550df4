/*
 * Checks that a tool made by `defineCustom` cuts long output and reports errors as intended. The
 * tool echoes its `text`, and `call` runs it with a limit of two output lines, so a text of three
 * lines is already too long.
 */
import { assert, it } from "@effect/vitest"
import { Effect, Exit, Schema } from "effect"
import { defineCustom } from "#server/tool/define.ts"
import { InvalidArgumentsError } from "#server/tool/tool.ts"
import { callTool, folderWith } from "#test/tool.ts"

const parameters = Schema.Struct({ text: Schema.String, times: Schema.Int, own: Schema.optionalKey(Schema.Boolean) })
const echo = defineCustom(
  "echo",
  Effect.succeed({
    description: "",
    parameters,
    // With `own`, the metadata has a `truncated` key. The presence of that key, even with the
    // value false, makes `defineCustom` pass the output on as it is.
    execute: ({ text, own }: typeof parameters.Type) =>
      text === ""
        ? Effect.fail(new Error("no text"))
        : Effect.succeed({ title: "", output: text, metadata: own ? { truncated: false } : {} })
  })
)
const call = (args: typeof parameters.Encoded | object) =>
  callTool(echo, args, { directory: folderWith(), config: { tool_output: { max_lines: 2 } } })

it.live("truncates a long output, unless the tool does so itself", () =>
  Effect.gen(function* () {
    const short = yield* call({ text: "a\nb", times: 1 })
    assert.deepInclude(short, { output: "a\nb", metadata: { truncated: false } })
    const long = yield* call({ text: "a\nb\nc", times: 1 })
    assert.match(long.output, /^a\nb\n\n\.\.\.1 lines truncated/)
    assert.containsAllKeys(long.metadata, ["truncated", "outputPath"])
    assert.strictEqual((yield* call({ text: "a\nb\nc", times: 1, own: true })).output, "a\nb\nc")
  })
)

it.live("fails with the tool's own error, or with a list of all invalid arguments", () =>
  Effect.gen(function* () {
    const defectOf = (args: object) =>
      Effect.map(Effect.exit(call(args)), (exit) => {
        // `execute` ends in `orDie`, so errors arrive as defects and not as typed failures. A
        // successful call has no reason and yields false, which no assertion below accepts.
        const [reason] = Exit.isFailure(exit) ? exit.cause.reasons : []
        return reason?._tag === "Die" && reason.defect
      })
    assert.deepEqual(yield* defectOf({ text: "", times: 1 }), new Error("no text"))
    // Two faults at once: `text` has the wrong type and `times` is missing. Decoding must collect
    // both instead of stopping at the first.
    const error = yield* defectOf({ text: 1 })
    assert.instanceOf(error, InvalidArgumentsError)
    assert.match(error.message, /echo tool.*\["text"\].*\["times"\]/s)
  })
)
