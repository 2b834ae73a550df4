import type { Translator } from "#renderer/kit/language/texts.ts"

const BUILT_IN = ["build", "plan", "general", "explore"] as const

/** What the user reads for an agent: a word of her language for the built-in ones, else the name that it was given. */
export function agentName(name: string, t: Translator["t"]) {
  const known = BUILT_IN.find((each) => each === name)
  return known ? t(`prompt.agent.${known}`) : name.charAt(0).toUpperCase() + name.slice(1)
}

/** What a built-in agent that the user can choose does. */
export const agentNote = (name: string, t: Translator["t"]) =>
  name === "build" || name === "plan" ? t(`prompt.agent.${name}.note`) : undefined
