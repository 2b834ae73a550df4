/*
 * Two instances use one runtime at the same time, and each must get back its own folder, through
 * the bridge and from plain code after a timer.
 */
import { setTimeout as sleep } from "node:timers/promises"
import { assert, it } from "@effect/vitest"
import { Effect, Layer, Scope } from "effect"
import { makeEffectBridge } from "#server/runtime/effect-bridge.ts"
import { currentInstance, InstanceRef } from "#server/runtime/instance/instance.ts"
import { runtimeOf } from "#server/runtime/runtime.ts"
import { instanceIn } from "#test/instance.ts"

it("runs operations of plain code in the instance that called it", async () => {
  const runtime = runtimeOf(Layer.empty)
  const directory = Effect.map(currentInstance, ({ directory }) => directory)
  const found = ["/甲", "/乙"].map(async (folder) => {
    const instance = instanceIn(folder, Scope.makeUnsafe())
    const bridge = Effect.runSync(Effect.provideService(makeEffectBridge(), InstanceRef, instance))
    // `runtime` is given no instance, so after the sleep the folder can come only from the place
    // that `bind` keeps.
    const later = bridge.bind(() => sleep(1).then(() => runtime.runPromise(directory)))
    return [await bridge.promise(directory), await later()]
  })
  // `Promise.all` keeps the order of the folders, whichever finishes first.
  assert.deepStrictEqual((await Promise.all(found)).flat(), ["/甲", "/甲", "/乙", "/乙"])
  await runtime.dispose()
})
