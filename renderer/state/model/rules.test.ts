/*
 * These tests call the rules for models and variants with plain data, so no page or server is
 * needed. Each table row or model record carries its own expected result.
 */
import { expect, test } from "vitest"
import { firstUsableModel, resolveDefaultModel } from "#renderer/state/model/key.ts"
import { modelsShownByDefault } from "#renderer/state/model/latest.ts"
import { cycleModelVariant, resolveModelVariant } from "#renderer/state/model/variant.ts"

test.each([
  ["openrouter/qwen/max", { providerID: "openrouter", modelID: "qwen/max" }],
  ["openrouter/", undefined],
  ["/qwen/max", undefined],
  ["qwen", undefined]
])("the configured model %s means %j, unless the catalogue reports no default", (configured, model) => {
  // The text is split at its first slash, so "openrouter/qwen/max" keeps "qwen/max" as the model
  // id. An empty half or a missing slash gives no model.
  expect(resolveDefaultModel(undefined, configured)).toEqual(model)
  expect(resolveDefaultModel(null, configured)).toBeUndefined()
})

test("the fallback skips providers without a usable model", () => {
  const provider = (id: string) => ({ id, models: { first: { id: "first" }, best: { id: "best" } } })
  // Provider "c" has no default, so its first model is expected instead.
  const input = { providers: ["a", "b", "c"].map(provider), defaults: { a: "best", b: "best" } }
  const isUsable = ({ providerID }: { providerID: string }) => providerID !== "a"
  expect(firstUsableModel({ ...input, isUsable })).toEqual({ providerID: "b", modelID: "best" })
  expect(firstUsableModel({ ...input, isUsable, productProvider: "c" })).toEqual({ providerID: "c", modelID: "first" })
})

// In the third row the agent's "high" is the last variant, so cycling wraps to "low". In the
// second the user selected "high" himself, so the next step is none.
test.each([
  { selected: null, configured: "high", used: undefined, next: "low" },
  { selected: "high", configured: "low", used: "high", next: undefined },
  { selected: undefined, configured: "high", used: "high", next: "low" },
  { selected: undefined, configured: "low", used: "low", next: "high" },
  { selected: "of another model", configured: undefined, used: "high", next: "low" }
])(
  "with the selected variant $selected and the configured $configured, $used is used and $next is next",
  ({ used, next, ...choice }) => {
    const input = { ...choice, variants: ["low", "high"], remembered: "high" }
    expect([resolveModelVariant(input), cycleModelVariant(input)]).toEqual([used, next])
  }
)

test("the newest recent model of each provider's family is shown, and all models without a date", () => {
  const models = [
    ["a", "qwen", "2026-04-01", false],
    ["a", "qwen", "2026-05-01", true],
    ["b", "qwen", "2026-04-01", true],
    ["a", "glm", "2025-11-01", false],
    ["a", undefined, "2026-05-01", false],
    ["a", undefined, "", true]
  ] as const
  // The April model of "a" loses to its May one, but "b" keeps its own. The "glm" model is alone
  // in its family and still too old in June 2026.
  const dated = models.map(([id, family, release_date, shown]) => ({ provider: { id }, family, release_date, shown }))
  expect(modelsShownByDefault(dated, Date.parse("2026-06-01"))).toEqual(new Set(dated.filter((model) => model.shown)))
})
