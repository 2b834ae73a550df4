import type { ModelKey } from "#renderer/state/model/key.ts"

interface VariantChoice {
  variants: readonly string[]
  /** Null if the user has chosen no variant, undefined if the user hasn't chosen. */
  selected: string | null | undefined
  configured: string | undefined
}

/** Returns the agent's variant. Applies only if the agent's own model is used. */
export function getConfiguredAgentVariant(input: {
  agent: { model?: ModelKey | undefined; variant?: string | undefined } | undefined
  model: (ModelKey & { variants?: Readonly<Record<string, unknown>> | undefined }) | undefined
}) {
  const { agent, model } = input
  if (!agent?.variant || !agent.model || !model?.variants) return undefined
  if (agent.model.providerID !== model.providerID || agent.model.modelID !== model.modelID) return undefined
  return Object.hasOwn(model.variants, agent.variant) ? agent.variant : undefined
}

/** Returns the selected, the agent's or the remembered variant, in this order: the first one that the model offers. */
export function resolveModelVariant(choice: VariantChoice & { remembered?: string | undefined }) {
  if (choice.selected === null) return undefined
  return [choice.selected, choice.configured, choice.remembered].find((name) => name && choice.variants.includes(name))
}

/** Returns the next variant. Undefined, for none, after the last one that the user has selected. */
export function cycleModelVariant({ variants, selected, configured }: VariantChoice) {
  if (selected === null) return variants[0]
  if (selected && variants.includes(selected)) return variants[variants.indexOf(selected) + 1]
  return variants[(configured ? variants.indexOf(configured) : -1) + 1] ?? variants[0]
}
