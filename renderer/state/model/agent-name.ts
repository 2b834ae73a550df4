import type { Translator } from "#renderer/kit/language/texts.ts"

const BUILT_IN = ["build", "plan", "general", "explore"] as const

/** Returns the display name of an agent: translated for built-in agents, otherwise its own name. */
export function agentName(name: string, t: Translator["t"]) {
  const builtIn = BUILT_IN.find((each) => each === name)
  return builtIn ? t(`prompt.agent.${builtIn}`) : name.charAt(0).toUpperCase() + name.slice(1)
}

/** Describes what a built-in agent does. Undefined for others, and for those that the user can't choose. */
export const agentNote = (name: string, t: Translator["t"]) =>
  name === "build" || name === "plan" ? t(`prompt.agent.${name}.note`) : undefined
