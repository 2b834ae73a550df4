/*
 * Checks which settings and which state `loadConsole` derives from the answer of the account
 * service. That service is mocked anew for each load, so a case is described by the effect that
 * its `remoteConfig` returns. One answer is valid, and the other three must all end in the same
 * empty result instead of an error.
 */
import { assert, it } from "@effect/vitest"
import { Effect, Layer } from "effect"
import { Account } from "#server/config/account/account.ts"
import { AccountServiceError } from "#server/config/account/console.ts"
import { loadConsole } from "#server/config/source/console.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"

const found = { url: "http://console.test", orgName: "鸟类组" }
const without = { state: { consoleManagedProviders: [] }, sources: [] }

it.effect("applies an organisation's settings, and opens the folder without them if they are invalid", () =>
  Effect.gen(function* () {
    const loadWith = (remoteConfig: ReturnType<Account["Service"]["remoteConfig"]>) =>
      loadConsole.pipe(Effect.provide([Layer.mock(Account, { remoteConfig: () => remoteConfig }), FSUtil.layer]))
    // The placeholder names a variable that is usually set. The expected name is still empty,
    // because `loadConsole` passes an empty `env` for this remote text.
    const config = { share: "disabled", provider: { lab: { name: "{env:HOME}" } } }
    const { state, sources } = yield* loadWith(Effect.succeed({ ...found, config }))
    assert.deepStrictEqual(state, { orgName: "鸟类组", consoleManagedProviders: ["lab"] })
    assert.deepStrictEqual(
      sources.map(({ info }) => info),
      [{ share: "disabled", provider: { lab: { name: "" } } }]
    )
    // A number is no valid `share`, so decoding fails and the organisation's name is dropped too.
    assert.deepStrictEqual(yield* loadWith(Effect.succeed({ ...found, config: { share: 1 } })), without)
    assert.deepStrictEqual(yield* loadWith(Effect.fail(new AccountServiceError({ message: "down" }))), without)
    assert.deepStrictEqual(yield* loadWith(Effect.undefined), without)
  })
)
