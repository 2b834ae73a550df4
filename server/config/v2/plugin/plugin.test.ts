import { assert, it } from "@effect/vitest"
import { Deferred, Effect, Exit, Fiber, Layer } from "effect"
import { AgentV2 } from "#server/config/v2/agent.ts"
import { CommandV2 } from "#server/config/v2/command.ts"
import type { PluginDefinition } from "#server/config/v2/plugin/host.ts"
import { PluginV2 } from "#server/config/v2/plugin/plugin.ts"
import { fromPromise } from "#server/config/v2/plugin/promise.ts"
import { CatalogPlugins } from "#server/config/v2/plugin/provider-host.ts"
import { RepositoryCache } from "#server/config/v2/reference/cache.ts"
import { SkillV2 } from "#server/config/v2/skill.ts"
import { Database } from "#server/runtime/database/database.ts"
import { EventV2 } from "#server/runtime/event/event.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location } from "#server/runtime/location.ts"
import { batch } from "#server/runtime/registry/state.ts"

const services = LayerNode.compile(
  LayerNode.group([PluginV2.node, AgentV2.node, CommandV2.node, EventV2.node, SkillV2.node]),
  [
    [CatalogPlugins.node, Layer.succeed(CatalogPlugins, { catalog: {}, integration: {}, aisdk: {} } as never)],
    [Database.node, Database.at(":memory:")],
    [Location.node, Layer.succeed(Location, { directory: "/论文", project: { id: "p", directory: "/论文" } })],
    [RepositoryCache.node, Layer.mock(RepositoryCache, {})]
  ]
)
const provided = Effect.provide(services)

const agents = AgentV2.use((registry) => Effect.map(registry.all(), (all) => all.map(({ id }) => id)))
const entering = (id: string, ...names: readonly string[]): PluginDefinition => ({
  id,
  effect: ({ agent }) =>
    agent.transform((draft) => {
      for (const name of names) draft.update(name, () => {})
    })
})

it.effect("replaces a plugin, and removes all contributions of one that fails", () =>
  Effect.gen(function* () {
    const { add, remove, wait } = yield* PluginV2
    const waiting = yield* Effect.forkChild(wait("a"))
    yield* add(entering("a", "one"))
    yield* Fiber.join(waiting)
    yield* add(entering("a", "two"))
    yield* add(entering("b", "three"))
    assert.deepStrictEqual(yield* agents, ["two", "three"])

    const { effect } = entering("a", "four")
    const failing: PluginDefinition = {
      id: "a",
      effect: (host) => Effect.andThen(effect(host), Effect.fail(new Error("broken")))
    }
    assert.strictEqual((yield* Effect.flip(add(failing))).message, "broken")
    assert.strictEqual((yield* Effect.flip(wait("a"))).message, "broken")
    assert.deepStrictEqual(yield* agents, ["three"])
    yield* remove("b")
    yield* remove("unknown")
    assert.deepStrictEqual(yield* agents, [])
  }).pipe(provided)
)

it.effect("a replacing plugin provides its own version of a skill", () =>
  Effect.gen(function* () {
    const { add } = yield* PluginV2
    const skills = yield* SkillV2
    for (const content of ["old", "new"]) {
      const skill = { name: "cite", location: "/cite.md", content }
      yield* add({
        id: "a",
        effect: (host) => host.skill.transform(({ source }) => source({ type: "embedded", skill }))
      })
      assert.deepStrictEqual(yield* skills.list(), [skill])
    }
  }).pipe(provided)
)

it.effect("removes a plugin whose contribution a registry refuses", () =>
  Effect.gen(function* () {
    const { add } = yield* PluginV2
    const cases: readonly (readonly [PluginDefinition["effect"], string])[] = [
      [({ reference }) => reference.transform(({ add }) => add("x", { type: "local" } as never)), "path"],
      [({ agent }) => agent.transform(({ update }) => update("x", (it) => void (it.steps = "many" as never))), "steps"],
      [
        ({ command }) => command.transform(({ update }) => update("x", (it) => void (it.template = 1 as never))),
        "template"
      ]
    ]
    for (const [effect, member] of cases) {
      assert.include((yield* Effect.flip(add({ id: "bad", effect }))).message, member)
    }
    yield* add(entering("good", "one"))
    assert.deepStrictEqual(yield* agents, ["one"])
  }).pipe(provided)
)

it.effect("reports a plugin that adds or removes itself while it loads", () =>
  Effect.gen(function* () {
    const { add } = yield* PluginV2
    const again = (id: string): PluginDefinition => ({ id, effect: ({ plugin }) => plugin.add(entering(id)) })
    assert.strictEqual((yield* Effect.flip(add(again("a")))).message, "Plugin load cycle detected for a")
    const removing: PluginDefinition = { id: "b", effect: ({ plugin }) => plugin.remove("b") }
    assert.strictEqual((yield* Effect.flip(add(removing))).message, "Cannot remove plugin b while it is loading")
  }).pipe(provided)
)

it.effect("callers wait until the plugin's contributions are registered", () =>
  Effect.gen(function* () {
    const { add, wait } = yield* PluginV2
    const go = yield* Deferred.make<void>()
    const seen = yield* Effect.forkChild(Effect.andThen(wait("a"), agents))
    const boot = yield* Effect.forkChild(batch(Effect.andThen(add(entering("a", "one")), Deferred.await(go))))
    yield* Effect.yieldNow
    assert.isUndefined(seen.pollUnsafe())
    yield* Deferred.succeed(go, undefined)
    yield* Fiber.join(boot)
    assert.deepStrictEqual(yield* Fiber.join(seen), ["one"])
  }).pipe(provided)
)

it.live("supports plugins that are written with promises", () =>
  Effect.gen(function* () {
    const { add, remove } = yield* PluginV2
    const { promise, resolve } = Promise.withResolvers<void>()
    const plugin = fromPromise({
      id: "p",
      setup: async ({ agent, command }) => {
        const { dispose } = await agent.transform((draft) => draft.update("gone", () => {}))
        await agent.transform(async (draft) => {
          await Promise.resolve()
          draft.update("一", (agent) => void (agent.steps = 5))
        })
        await dispose()
        const later = async () => void (await command.transform((draft) => draft.update("late", () => {})))
        setTimeout(() => void later().then(resolve), 10)
      }
    })
    yield* add(plugin)
    assert.deepStrictEqual(yield* agents, ["一"])
    yield* Effect.promise(() => promise)
    const commands = CommandV2.use((registry) => registry.list())
    assert.lengthOf(yield* commands, 1)
    yield* remove("p")
    assert.deepStrictEqual([yield* agents, yield* commands], [[], []])

    const waiting = fromPromise({ id: "w", setup: ({ agent }) => agent.transform(() => agent.reload()) })
    assert.isTrue(Exit.isFailure(yield* Effect.exit(add(waiting))))
    yield* add(entering("after", "two"))
    assert.deepStrictEqual(yield* agents, ["two"])
  }).pipe(Effect.timeout("2 seconds"), provided)
)
