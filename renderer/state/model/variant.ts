import type { ModelKey } from "#renderer/state/model/key.ts"

interface VariantChoice {
  variants: readonly string[]
  /** Null when the user chose to have no variant, absent when she has not chosen. */
  selected: string | null | undefined
  configured: string | undefined
}

/** An agent's variant holds only for the agent's own model. */
export function getConfiguredAgentVariant(input: {
  agent: { model?: ModelKey | undefined; variant?: string | undefined } | undefined
  model: (ModelKey & { variants?: Readonly<Record<string, unknown>> | undefined }) | undefined
}) {
  const { agent, model } = input
  if (!agent?.variant || !agent.model || !model?.variants) return undefined
  if (agent.model.providerID !== model.providerID || agent.model.modelID !== model.modelID) return undefined
  return Object.hasOwn(model.variants, agent.variant) ? agent.variant : undefined
}

/** The user's choice, else the agent's, else the one remembered for the model: the first that the model offers. */
export function resolveModelVariant(choice: VariantChoice & { remembered?: string | undefined }) {
  if (choice.selected === null) return undefined
  return [choice.selected, choice.configured, choice.remembered].find((name) => name && choice.variants.includes(name))
}

/** After the last variant that the user selected comes none. */
export function cycleModelVariant({ variants, selected, configured }: VariantChoice) {
  if (selected === null) return variants[0]
  if (selected && variants.includes(selected)) return variants[variants.indexOf(selected) + 1]
  return variants[(configured ? variants.indexOf(configured) : -1) + 1] ?? variants[0]
}
