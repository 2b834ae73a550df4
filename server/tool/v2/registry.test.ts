/*
 * Tests the registry together with the application's tools and the output store, with only the
 * configuration mocked. The tests register small tools, materialize the set that a model would be
 * offered, and settle calls against that set. Registrations last as long as their scope, so most
 * end with the test, while the first test closes two scopes by hand.
 */
import { existsSync, readFileSync } from "node:fs"
import { assert, it } from "@effect/vitest"
import { Effect, Exit, Layer, Schema, Scope } from "effect"
import { ConfigV2 } from "#server/config/location/config.ts"
import { ToolFailure } from "#server/llm/tool-runtime.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { ApplicationTools } from "#server/tool/v2/application-tools.ts"
import { type MaterializedTools, ToolRegistryV2 } from "#server/tool/v2/registry.ts"
import { ToolV2 } from "#server/tool/v2/tool.ts"

/**
 * The second document overrides only `max_bytes`, so the limits in force are 9 lines and 400
 * bytes. The last test depends on both numbers.
 */
const config = Layer.mock(ConfigV2, {
  entries: () =>
    Effect.succeed([
      { type: "document", info: { tool_output: { max_lines: 9, max_bytes: 9 } } },
      { type: "document", info: { tool_output: { max_bytes: 400 } } }
    ])
})
/**
 * The output store is the real one, so shortened output is written to disk, where the last test
 * reads it.
 */
const services = LayerNode.compile(LayerNode.group([ApplicationTools.node, ToolRegistryV2.node]), [
  [ConfigV2.node, config]
])

/** A tool that returns its name, repeated `times` times. */
const named = (name: string, permission?: string) =>
  ToolV2.make({
    description: name,
    ...(permission !== undefined && { permission }),
    input: Schema.Struct({ times: Schema.optionalKey(Schema.Int) }),
    output: Schema.String,
    // `times` lets a test set the size of the output exactly.
    execute: ({ times = 1 }) => Effect.succeed(name.repeat(times))
  })

/**
 * An omitted input arrives from `resultOf` as undefined, which makes the default `{}` apply.
 */
const call = ({ settle }: MaterializedTools, name: string, input: unknown = {}) =>
  settle({ call: { id: "call_1", name, input }, sessionID: "ses_1", agent: "build", assistantMessageID: "msg_1" })

/**
 * Gives the bare value, so an error message and a normal result are compared in the same way.
 */
const resultOf = (tools: MaterializedTools, name: string, input?: unknown) =>
  Effect.map(call(tools, name, input), ({ result }) => result.value)

it.effect("the newest tool with a name wins, and a call never runs another tool than the one that was offered", () =>
  Effect.gen(function* () {
    const application = yield* ApplicationTools
    const { register, materialize } = yield* ToolRegistryV2
    yield* application.register({ a: named("application"), b: named("b") })
    // Separate scopes let the test end the two registrations one after the other.
    const older = yield* Scope.make()
    const newer = yield* Scope.make()
    yield* register({ c: named("c"), a: named("older") }).pipe(Scope.provide(older))
    const before = yield* materialize()
    yield* register({ a: named("newer") }).pipe(Scope.provide(newer))
    const during = yield* materialize()
    // A Map keeps the place of a key whose value is replaced. So `a` stays first, where the
    // application put it, although its tool is the newest one.
    assert.deepStrictEqual(
      during.definitions.map(({ name, description }) => `${name}: ${description}`),
      ["a: newer", "b: b", "c: c"]
    )
    assert.strictEqual(yield* resultOf(during, "a"), "newer")
    // The set offered `older`, but `newer` is current now. The call is refused and not passed to
    // the tool that took the name.
    assert.strictEqual(yield* resultOf(before, "a"), "Stale tool call: a")

    yield* Scope.close(newer, Exit.void)
    // Closing the scope makes the older registration current again. It is the same object as the
    // one offered, so the call runs.
    assert.strictEqual(yield* resultOf(before, "a"), "older")
    yield* Scope.close(older, Exit.void)
    // The name `a` still exists, now as the tool of the application, but that is not the one that
    // was offered. `c` is gone altogether. Both count as stale and not as unknown, because the old
    // set still has them.
    assert.strictEqual(yield* resultOf(before, "a"), "Stale tool call: a")
    assert.strictEqual(yield* resultOf(before, "c"), "Stale tool call: c")
    assert.strictEqual(yield* resultOf(yield* materialize(), "a"), "application")
  }).pipe(Effect.scoped, Effect.provide(services))
)

it.effect("omits tools that the rules disable, and registers none if one has an invalid name", () =>
  Effect.gen(function* () {
    const { register, materialize } = yield* ToolRegistryV2
    // `write` is governed by the action "edit", and `read` by its own name.
    yield* register({ write: named("write", "edit"), read: named("read") })
    // The valid tool comes first on purpose of the check: `fine` must be missing from the
    // definitions below although only the second name is wrong.
    const error = yield* Effect.flip(register({ fine: named("fine"), "论 文": named("bad") }))
    assert.include(error.message, "论 文")
    const tools = yield* materialize([{ action: "edit", resource: "*", effect: "deny" }])
    assert.deepStrictEqual(
      tools.definitions.map(({ name }) => name),
      ["read"]
    )
    // A disabled tool is not in the offered set, so a call to it ends like one to a name that
    // doesn't exist.
    assert.strictEqual(yield* resultOf(tools, "write"), "Unknown tool: write")
    // No tool has the name `invalid`, so the registry answers with the error from the input.
    assert.match(String(yield* resultOf(tools, "invalid", { error: "EOF" })), /could not be read.*EOF/)
  }).pipe(Effect.scoped, Effect.provide(services))
)

it.effect("returns errors that the model can correct as a result, and fails for all others", () =>
  Effect.gen(function* () {
    const { register, materialize } = yield* ToolRegistryV2
    const failing = (error: Error) =>
      ToolV2.make({
        description: "",
        input: Schema.Struct({}),
        output: Schema.Struct({ count: Schema.Int }),
        // An empty message selects the successful branch, whose 1.5 violates the integer in the
        // output schema.
        execute: () => (error.message === "" ? Effect.succeed({ count: 1.5 }) : Effect.fail(error))
      })
    yield* register({
      echo: named("e"),
      odd: failing(new Error("")),
      refusing: failing(new ToolFailure({ message: "No." })),
      broken: failing(new Error("broken"))
    })
    const tools = yield* materialize()
    assert.match(String(yield* resultOf(tools, "echo", { times: "three" })), /^Invalid tool input: .*times/s)
    assert.match(String(yield* resultOf(tools, "odd")), /^Tool returned an invalid value for its output schema: /)
    assert.strictEqual(yield* resultOf(tools, "refusing"), "No.")
    // `flip` turns the failure into a value. If the call succeeded, the test would fail at this
    // point.
    assert.strictEqual((yield* Effect.flip(call(tools, "broken"))).message, "broken")
  }).pipe(Effect.scoped, Effect.provide(services))
)

it.effect("names the file with the full output if it is truncated, and keeps data and attachments", () =>
  Effect.gen(function* () {
    const { register, materialize } = yield* ToolRegistryV2
    const picture = { type: "media", mime: "image/png", data: "AAAA", name: "图.png" } as const
    yield* register({
      echo: named("论文"),
      draw: ToolV2.make({
        description: "",
        input: Schema.Struct({}),
        output: Schema.Struct({ text: Schema.String }),
        toModelOutput: ({ output }) => [{ type: "text", text: output.text }, picture, { type: "text", text: "!" }],
        execute: () => Effect.succeed({ text: "1\n".repeat(9) })
      })
    })
    const tools = yield* materialize()
    // The two characters take 6 bytes in UTF-8. 66 repetitions make 396 bytes and fit into 400,
    // while 67 make 402 and don't.
    assert.notProperty(yield* call(tools, "echo", { times: 66 }), "outputPaths")

    const { result, outputPaths = [] } = yield* call(tools, "echo", { times: 67 })
    // The limit includes the notice about the saved file. The pattern below also shows that start
    // and end are kept and that no character is cut in half there.
    assert.isAtMost(Buffer.byteLength(String(result.value)), 400)
    assert.match(
      String(result.value),
      /^论文.*\n\n\.\.\. output truncated; full content saved to .*[\\/]tool_\w+ \.\.\.\n\n.*论文$/
    )
    assert.include(String(result.value), outputPaths[0]!)
    assert.strictEqual(readFileSync(outputPaths[0]!, "utf8"), "论文".repeat(67))

    // The text has only 18 bytes, so here it is the limit of 9 lines that takes effect.
    const { output, outputPaths: paths = [] } = yield* call(tools, "draw")
    assert.isTrue(existsSync(paths[0]!))
    // Shortening affects the content for the model, not the structured value.
    assert.deepStrictEqual(output?.structured, { text: "1\n".repeat(9) })
    assert.deepStrictEqual(output?.content[1], {
      type: "file",
      uri: "data:image/png;base64,AAAA",
      mime: "image/png",
      name: "图.png"
    })
  }).pipe(Effect.scoped, Effect.provide(services))
)
