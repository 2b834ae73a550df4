import { readFileSync, rmSync, statSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { afterEach, assert, it } from "@effect/vitest"
import { Effect, Layer } from "effect"
import { Auth } from "#server/config/auth.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { Path } from "#server/runtime/global.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

const file = join(Path.data, "auth.json")
const key = (key: string) => ({ type: "api", key }) as const
const stored = () => JSON.parse(readFileSync(file, "utf8"))
const provided = Effect.provide(LayerNode.compile(Auth.node))

afterEach(() => {
  rmSync(file, { force: true })
  delete process.env["KESTRUNE_AUTH_CONTENT"]
})

it.live("changes one entry and keeps entries of unknown types", () =>
  Effect.gen(function* () {
    const auth = yield* Auth
    const foreign = { type: "passkey", id: 7 }
    writeFileSync(file, JSON.stringify({ foreign, "https://a.test/": key("old"), b: key("b") }))
    yield* Effect.all([auth.set("https://a.test//", key("new")), auth.set("c", key("c")), auth.remove("b/")], {
      concurrency: 3
    })
    assert.deepStrictEqual(stored(), { foreign, "https://a.test": key("new"), c: key("c") })
    if (process.platform !== "win32") assert.strictEqual(statSync(file).mode & 0o777, 0o600)
    assert.deepStrictEqual(yield* auth.all(), { "https://a.test": key("new"), c: key("c") })
  }).pipe(provided)
)

it.live("doesn't overwrite an unreadable file", () =>
  Effect.gen(function* () {
    const auth = yield* Auth
    const torn = '{"a": {"type": "api", "key": "k-12'
    writeFileSync(file, torn)
    assert.deepStrictEqual(yield* auth.all(), {})
    for (const change of [auth.set("b", key("b")), auth.remove("a")]) {
      const error = yield* Effect.flip(change)
      assert.deepInclude(error, { name: "ConfigJsonError" })
      assert.notInclude(JSON.stringify(error), "k-12")
    }
    assert.strictEqual(readFileSync(file, "utf8"), torn)
  }).pipe(provided)
)

it.live("reads credentials from the environment and never stores them", () =>
  Effect.gen(function* () {
    const auth = yield* Auth
    yield* auth.set("a", key("stored"))
    process.env["KESTRUNE_AUTH_CONTENT"] = JSON.stringify({ a: key("given") })
    assert.deepStrictEqual(yield* auth.get("a"), key("given"))
    yield* auth.set("b", key("b"))
    assert.deepStrictEqual(stored(), { a: key("stored"), b: key("b") })
    process.env["KESTRUNE_AUTH_CONTENT"] = "no JSON"
    assert.deepStrictEqual(yield* auth.get("a"), key("stored"))
  }).pipe(provided)
)

it.live("publishes sign-ins, sign-outs and changes of the account, but not renewed tokens", () => {
  const published: unknown[] = []
  const events = Layer.mock(EventV2Bridge, { publish: (_, data) => Effect.sync(() => published.push(data) as never) })
  const services = LayerNode.compile(Auth.node, [[EventV2Bridge.node, events]])
  return Effect.gen(function* () {
    const auth = yield* Auth
    const tokens = (access: string) => ({ type: "oauth", access, refresh: "r", expires: 0 }) as const
    yield* auth.set("a", tokens("first"))
    yield* auth.set("a", tokens("renewed"))
    assert.lengthOf(published, 1)
    yield* auth.set("a", { ...tokens("other"), accountId: "lab" })
    yield* auth.remove("a")
    assert.deepStrictEqual(published, Array(3).fill({ integrationID: "a" }))
  }).pipe(Effect.provide(services))
})
