// Chooses a fast and cheap model for side tasks such as titles.

import type { ModelV2 } from "#common/records/v2/provider.ts"

const smallName = /\b(nano|flash|lite|mini|haiku|small|fast)\b/
const monthMs = 1000 * 60 * 60 * 24 * 30

/** `models` are all models of the provider. */
export function smallModel(providerID: string, models: Iterable<ModelV2>, now: number): ModelV2 | undefined {
  // On Azure, only models that the customer has deployed can be called.
  if (providerID === "azure" || providerID === "azure-cognitive-services") return undefined
  const usable = [...models].filter(({ enabled, status }) => enabled && status === "active")
  const preferred = providerID === "kestrune" && usable.find(({ id }) => id === "gpt-5-nano")
  if (preferred) return preferred

  const candidates = usable
    .filter(({ capabilities: { input, output } }) => [input, output].every((kinds) => kinds.some(isText)))
    .map((model) => ({ model, cost: costOf(model), age: (now - model.time.released) / monthMs }))
    .filter(({ cost, age }) => cost > 0 && age <= 18)
  const small = candidates.filter(({ model }) => isSmall(model))
  const chosen = small.length > 0 ? small : candidates

  const maxCost = Math.max(0.01, ...chosen.map(({ cost }) => cost))
  const maxAge = Math.max(0.01, ...chosen.map(({ age }) => age))
  const scoreOf = ({ cost, age }: (typeof chosen)[number]) => (cost / maxCost) * 0.8 + (age / maxAge) * 0.2
  return chosen.toSorted((one, other) => scoreOf(one) - scoreOf(other))[0]?.model
}

const isText = (kind: string) => kind.startsWith("text")
const isSmall = ({ id, family = "", name }: ModelV2) => smallName.test(`${id} ${family} ${name}`.toLowerCase())
/** An unknown price counts as high. */
const costOf = ({ cost: [base] }: ModelV2) => (base === undefined ? 999 : base.input + base.output)
