/*
 * Checks the path of a tool call: the input is decoded, the tool runs, its output is encoded, and
 * the settlement holds a result for the model along with the events that report it. `dispatch`
 * picks a tool from `tools` by its key, and these tools take different ways through that path or
 * stop early on it. The last test covers `ToolOutput` alone, from output to result and back.
 */
import { assert, it } from "@effect/vitest"
import { Effect, Exit, Schema } from "effect"
import { ToolOutput } from "#server/llm/tool-output.ts"
import { ToolFailure, ToolRuntime } from "#server/llm/tool-runtime.ts"

/**
 * `success` encodes a number as a string, so `count: 4` from `execute` must appear as `"4"` in the
 * settlement. The identifier puts the input schema behind a `$ref`, which the definition has to
 * resolve.
 */
const counting = {
  description: "Counts birds",
  parameters: Schema.Struct({ bird: Schema.String }).annotate({ identifier: "Question" }),
  success: Schema.Struct({ count: Schema.FiniteFromString }),
  execute: ({ bird }: { readonly bird: string }) =>
    bird === "白鹭" ? Effect.succeed({ count: 4 }) : Effect.fail(new ToolFailure({ message: `No ${bird} here` }))
}
const tools = {
  count: ToolRuntime.make(counting),
  tell: ToolRuntime.make({
    ...counting,
    toModelOutput: ({ parameters, output }) => [{ type: "text", text: `${output.count} ${parameters.bird}` }]
  }),
  echo: ToolRuntime.make({ description: "", jsonSchema: {}, execute: Effect.succeed }),
  idle: ToolRuntime.make({ description: "", jsonSchema: {} }),
  broken: ToolRuntime.make({ description: "", jsonSchema: {}, execute: () => Effect.die("a defect") })
}
const dispatch = (name: string, bird: unknown) => ToolRuntime.dispatch(tools, { id: "c1", name, input: { bird } })

it("defines a tool by its name and the schema of its input", () => {
  const [{ name, inputSchema } = assert.fail()] = ToolRuntime.toDefinitions(tools)
  assert.strictEqual(name, "count")
  assert.deepInclude(inputSchema, { type: "object", properties: { bird: { type: "string" } }, required: ["bird"] })
})

// `echo` has no `output`, since a tool with a plain JSON schema and no output mappers returns its
// value as it is. The strict comparison would notice one.
it.effect.each<[name: string, settled: object]>([
  ["count", { result: { type: "json", value: { count: "4" } }, output: { structured: { count: "4" }, content: [] } }],
  [
    "tell",
    {
      result: { type: "text", value: "4 白鹭" },
      output: { structured: { count: "4" }, content: [{ type: "text", text: "4 白鹭" }] }
    }
  ],
  ["echo", { result: { type: "json", value: { bird: "白鹭" } } }]
])("returns the result of %s", ([name, settled]) =>
  Effect.map(dispatch(name, "白鹭"), (settlement) =>
    assert.deepStrictEqual<object>(settlement, {
      ...settled,
      events: [{ type: "tool-result", id: "c1", name, ...settled }]
    })
  )
)

// Plain objects inherit `toString`, so a simple lookup would find it. The number 5 fails while it
// is decoded, before the tool runs.
it.effect.each<[name: string, bird: unknown, message: string]>([
  ["toString", "白鹭", "Unknown tool: toString"],
  ["idle", "白鹭", "Tool has no execute handler: idle"],
  ["count", "dodo", "No dodo here"],
  ["count", 5, "Expected string"]
])("tells the model why %s has failed for %s", ([name, bird, message]) =>
  Effect.map(dispatch(name, bird), ({ result, events: [failure, toolResult] }) => {
    assert.include(result.value as string, message)
    assert.deepInclude(failure as object, { type: "tool-error", message: result.value })
    assert.deepStrictEqual(toolResult, {
      type: "tool-result",
      id: "c1",
      name,
      result: { type: "error", value: result.value }
    })
  })
)

// `Effect.die` bypasses the failure channel, so there is no settlement and the effect itself dies.
it.effect("does not turn a defect into a tool error", () =>
  Effect.map(Effect.exit(dispatch("broken", "白鹭")), (exit) => assert.isTrue(Exit.hasDies(exit)))
)

// Content displaces structured data in the result, so no case has both: `structured` would come
// back as `{}`.
it.each<ToolOutput>([
  { structured: { count: 4 }, content: [] },
  { structured: {}, content: [{ type: "text", text: "4" }] },
  { structured: {}, content: [{ type: "file", uri: "data:image/png;base64,AAAA", mime: "image/png" }] }
])("restores %j from the result for the model", (output) => {
  assert.deepStrictEqual(ToolOutput.fromResultValue(ToolOutput.toResultValue(output)), output)
})
