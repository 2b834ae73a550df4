// What a provider's configuration says of the way to its models.

import { type Model } from "#server/llm/model.ts"
import { type Auth } from "#server/llm/transport/auth.ts"

export interface FacadeSettings {
  readonly apiKey?: string
  readonly baseURL?: string
  readonly headers?: Readonly<Record<string, string>>
}

/** `prove` says how the provider wants to see the key. Servers on the own computer often want none. */
export const accessOf = (
  { apiKey, headers = {} }: FacadeSettings,
  prove: (key: string) => Auth
): Pick<Model, "auth" | "defaults"> => ({ ...(apiKey && { auth: prove(apiKey) }), defaults: { http: { headers } } })
