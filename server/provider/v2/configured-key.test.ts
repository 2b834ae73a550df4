/*
 * Checks that a key written out is returned as it is, that a variable's name gives its value, and
 * that an unset variable counts as no key.
 */
import { assert, it } from "@effect/vitest"
import { emptyProvider } from "#common/records/v2/provider.ts"
import { configuredKey } from "#server/provider/v2/configured-key.ts"

it.each([
  ["k-1", "k-1"],
  ["{env:QUORVEL_TEST_KEY}", "k-2"],
  ["{env:QUORVEL_TEST_NONE}", undefined]
])("the key %s is %s", (apiKey, expected) => {
  process.env["QUORVEL_TEST_KEY"] = "k-2"
  assert.strictEqual(configuredKey({ ...emptyProvider("p"), request: { headers: {}, body: { apiKey } } }), expected)
})
