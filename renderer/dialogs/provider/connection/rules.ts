// Interprets what a provider tells about the ways to connect to it.

import type { ProviderAuthPrompt } from "#common/records/provider-auth.ts"
import type { ProviderInfo } from "#common/records/provider.ts"
import { presetOf } from "#renderer/dialogs/provider/presets.ts"
import type { Translator } from "#renderer/kit/language/texts.ts"
import { formatServerError, serverErrorBody } from "#renderer/sync/server/error.ts"

export type ConnectableProvider = Pick<ProviderInfo, "id" | "name" | "options" | "models">
export type Answers = Record<string, string>

const LISTING_PACKAGES = new Set(["@ai-sdk/openai-compatible", "@ai-sdk/openai", "@ai-sdk/alibaba"])

/** Returns where a key can be checked, which must be the address to which the server itself would send it. */
export function keyCheckAddress({ id, options, models }: ConnectableProvider) {
  const api = Object.values(models)[0]?.api
  // Headers from the configuration may be needed, and the page doesn't get their secrets.
  if (!api || !LISTING_PACKAGES.has(api.npm) || options["headers"]) return undefined
  const address = (typeof options["baseURL"] === "string" && options["baseURL"]) || api.url || presetOf(id)?.baseURL
  return address?.includes("{") ? undefined : address
}

/** Returns the preset whose site gives keys for the provider, unless the provider has the address of another service. */
export function presetWithKeys({ id, options }: ConnectableProvider) {
  const preset = presetOf(id)
  const hostOf = (address: unknown) => URL.parse(`${address}`)?.host
  return hostOf(options["baseURL"] ?? preset?.baseURL) === hostOf(preset?.baseURL) ? preset : undefined
}

/** Returns the position of the next prompt that applies to the answers, starting at `from`, or -1. */
export const nextPrompt = (prompts: readonly ProviderAuthPrompt[], answers: Answers, from: number) =>
  prompts.findIndex(({ when }, position) => {
    if (position < from) return false
    return !when || (Object.hasOwn(answers, when.key) && (answers[when.key] === when.value) === (when.op === "eq"))
  })

/** Splits "ChatGPT Plus (browser)" into its name and the hint. */
export function splitMethodLabel(label: string) {
  const ending = /\s+\((browser|headless)\)$/i.exec(label)
  if (!ending) return { label }
  return { label: label.slice(0, ending.index), hint: /headless/i.test(ending[0]) ? "headless" : "browser" } as const
}

export const confirmationCode = (instructions: string) =>
  instructions.includes(":") ? instructions.slice(instructions.lastIndexOf(":") + 1).trim() : instructions

/** A refusal without a text, such as that of a wrong code, has its internal name as the message. */
export function formatProviderAuthError(error: unknown, t: Translator["t"], fallback = t("common.requestFailed")) {
  const text = formatServerError(error, t, fallback)
  return text === serverErrorBody(error)?.name ? fallback : text
}
