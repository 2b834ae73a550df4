/*
 * Calls the upgrade route over HTTP with a mocked Installation, while a listener on the shared
 * GlobalBus records events. The steps run in order and share `events` and `method`: a success, a
 * failing installer, an unknown method, then malformed targets.
 */
import { assert, it } from "@effect/vitest"
import { Effect, Layer } from "effect"
import type { GlobalEvent } from "#common/records/event.ts"
import { Installation, UpgradeFailedError } from "#server/config/installation/installation.ts"
import type { InstallationMethod } from "#server/config/installation/method.ts"
import { GlobalBus } from "#server/runtime/event/global-bus.ts"
import { call, listenWith } from "#test/listener.ts"

it.live("upgrades to a version, publishes that, and reports why it fails", () =>
  Effect.gen(function* () {
    const events: GlobalEvent[] = []
    const hear = (event: GlobalEvent) => void events.push(event)
    GlobalBus.on(hear)
    // The bus outlives the test, so the listener is removed even if an assertion fails.
    yield* Effect.addFinalizer(() => Effect.sync(() => GlobalBus.off(hear)))

    let method: InstallationMethod = "npm"
    const installation = Layer.mock(Installation, {
      method: () => Effect.succeed(method),
      upgrade: (_, target) =>
        target === "2.0.0" ? Effect.void : Effect.fail(new UpgradeFailedError({ stderr: "Upgrade failed for npm." }))
    })
    const { url } = yield* listenWith(installation)
    const upgrade = (target: string) => call(`${url}/global/upgrade`, { method: "POST", body: { target } })
    assert.containSubset(yield* upgrade("2.0.0"), { status: 200, body: { success: true, version: "2.0.0" } })
    // A subset is compared because the event also has a generated id.
    assert.containSubset(events, [
      { directory: "global", payload: { type: "installation.updated", properties: { version: "2.0.0" } } }
    ])
    const failed = { success: false, error: "Upgrade failed for npm." }
    assert.containSubset(yield* upgrade("2.0.1-beta.1"), { status: 500, body: failed })

    // The mock reads this variable at each call, so the running server sees the change.
    method = "unknown"
    const unknown = { success: false, error: "Unknown installation method" }
    assert.containSubset(yield* upgrade("2.0.0"), { status: 400, body: unknown })
    // The method is still "unknown", so a target that reached the handler would get its error
    // text. An undefined `error` shows that validation refused it earlier.
    for (const target of ["latest", "v2.0.0", "2.0.0 && ls", ""]) {
      const { status, body } = yield* upgrade(target)
      assert.deepStrictEqual([status, body.error], [400, undefined], target)
    }
  }).pipe(Effect.scoped)
)
