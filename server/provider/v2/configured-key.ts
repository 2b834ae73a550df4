import type { ModelV2, ProviderV2 } from "#common/records/v2/provider.ts"
import { isSensitiveName } from "#server/llm/secrets.ts"

/** Returns the configured API key. It can be in the settings of a package or in the request's body. */
export const configuredKey = ({ api, request: { body } }: Pick<ProviderV2 | ModelV2, "api" | "request">) =>
  [body["apiKey"], api.settings?.["apiKey"]].flatMap((key) =>
    typeof key === "string" ? (resolveVariables(key) ?? []) : []
  )[0]

/**
 * Resolves "{env:NAME}" in settings for a request, because these are stored as written. Returns undefined if a variable
 * isn't set.
 */
export function resolveVariables(text: string) {
  const variables = /\{env:([^}]+)\}/g
  const isSet = [...text.matchAll(variables)].every(([, name = ""]) => process.env[name])
  return isSet ? text.replace(variables, (_, name: string) => process.env[name]!) : undefined
}

/** Whether requests can be authenticated without a sign-in. */
export const hasOwnKey = (provider: ProviderV2) =>
  configuredKey(provider) !== undefined || Object.keys(headersOf(provider)).some(isSensitiveName)

/** In configurations without a package, the headers are part of the body. */
const headersOf = ({ request: { headers, body } }: ProviderV2) => ({ ...(body["headers"] as object), ...headers })
