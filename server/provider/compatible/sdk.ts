// Our own provider package for the toolkit. It supports OpenAI's two protocols with opaque reasoning tokens.

import type { LanguageModelV4 } from "@ai-sdk/provider"
import { chatModel } from "#server/provider/compatible/chat-model.ts"
import { type Endpoint, languageModel } from "#server/provider/compatible/endpoint.ts"
import { responsesModel } from "#server/provider/compatible/responses-model.ts"
import { fetchWithoutTimeout } from "#server/runtime/fetch-without-timeout.ts"
import { version } from "#server/runtime/version.ts"

export interface Settings {
  readonly baseURL?: string
  readonly apiKey?: string
  /** These take precedence over the header made from `apiKey`. */
  readonly headers?: Readonly<Record<string, string>>
  readonly name?: string
  readonly fetch?: typeof fetch
}

export function createOpenaiCompatible(settings: Settings = {}) {
  const { name = "openai-compatible", baseURL = "https://api.openai.com/v1" } = settings
  const address = baseURL.replace(/\/$/, "")
  if (address === "") throw new Error("baseURL is required")
  const endpoint: Endpoint = { url: ({ path }) => address + path, fetch: withHeaders(settings) }

  const chat = (id: string): LanguageModelV4 => languageModel(`${name}.chat`, id, chatModel(id, endpoint))
  const responses = (id: string): LanguageModelV4 =>
    languageModel(`${name}.responses`, id, responsesModel(id, endpoint))
  return Object.assign((id: string) => chat(id), { languageModel: chat, chat, responses })
}

/** Sets the headers last, because the toolkit would overwrite the "User-Agent" that the server expects. */
const withHeaders =
  ({ apiKey, headers: configuredHeaders = {}, fetch = fetchWithoutTimeout }: Settings): typeof globalThis.fetch =>
  (url, init) => {
    const headers = new Headers(init?.headers)
    if (apiKey) headers.set("authorization", `Bearer ${apiKey}`)
    for (const [name, value] of Object.entries(configuredHeaders)) headers.set(name, value)
    headers.set("user-agent", `${headers.get("user-agent") ?? ""} kestrune-openai-compatible/${version}`)
    return fetch(url, { ...init, headers: Object.fromEntries(headers) })
  }
