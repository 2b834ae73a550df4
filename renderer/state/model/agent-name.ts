import type { Translator } from "#renderer/kit/language/texts.ts"

/** What the user reads for an agent: a word of her language for the built-in ones, else the name that it was given. */
export const agentName = (name: string, t: Translator["t"]) =>
  name === "build" || name === "plan" ? t(`prompt.agent.${name}`) : name.charAt(0).toUpperCase() + name.slice(1)
