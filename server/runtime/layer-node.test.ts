/*
 * Compiles small graphs of string services to check sharing, replacement and the errors thrown
 * while compiling. Left and Right each put their own key before the text of Base, so the resulting
 * texts show which base they were built on.
 */
import { assert, describe, it } from "@effect/vitest"
import { Context, Effect, Layer } from "effect"
import { LayerNode } from "#server/runtime/layer-node.ts"

class Base extends Context.Service<Base, string>()("test/Base") {}
class Left extends Context.Service<Left, string>()("test/Left") {}
class Right extends Context.Service<Right, string>()("test/Right") {}

const onBase = <Id>(service: Context.Service<Id, string>, base: LayerNode<Base>) =>
  LayerNode.make({
    service,
    layer: Layer.effect(
      service,
      Effect.map(Base, (text) => `${service.key} on ${text}`)
    ),
    dependencies: [base]
  })

describe("compile", () => {
  it.effect("builds a service once for all dependents, and uses its replacement", () =>
    Effect.gen(function* () {
      let built = 0
      const base = LayerNode.unbound(Base)
      // The counter grows with each build, so a second build of Base would show up as "base 2" in
      // one of the texts.
      const layer = Layer.sync(Base, () => `base ${++built}`)
      const both = LayerNode.group([onBase(Left, base), onBase(Right, base)])
      const compiled = LayerNode.compile(both, [[base, LayerNode.make({ service: Base, layer })]])
      const texts = yield* Effect.provide(Effect.all([Left, Right]), compiled)
      assert.deepStrictEqual(texts, ["test/Left on base 1", "test/Right on base 1"])
    })
  )

  it("fails for unbound nodes, wrong replacements and cycles", () => {
    const base = LayerNode.unbound(Base)
    const left = onBase(Left, base)
    assert.throws(() => LayerNode.compile(left), "Unbound layer node: test/Base")
    assert.throws(() => LayerNode.compile(left, [[base, left]]), "Cannot replace test/Base with test/Left")
    // Left depends on Base, whose replacement depends on Left again. Its name and tag match those
    // of `base`, so it is accepted as a replacement and the error comes from the walk.
    const circle = LayerNode.make({ service: Base, layer: Layer.effect(Base, Left), dependencies: [left] })
    assert.throws(
      () => LayerNode.compile(left, [[base, circle]]),
      "Cycle detected in layer tree: test/Left -> test/Base -> test/Left"
    )
  })
})
