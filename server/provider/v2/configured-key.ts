import type { ModelV2, ProviderV2 } from "#common/records/v2/provider.ts"
import { isSensitiveName } from "#server/llm/secrets.ts"

/** Returns the configured API key. It can be in the settings of a package or in the request's body. */
export const configuredKey = ({ api, request: { body } }: Pick<ProviderV2 | ModelV2, "api" | "request">) =>
  [body["apiKey"], api.settings?.["apiKey"]].flatMap((key) =>
    typeof key === "string" ? (resolveVariable(key) ?? []) : []
  )[0]

/** Returns undefined if the key is a variable that isn't set. */
const resolveVariable = (key: string) => (key === "" ? key : resolveVariables(key) || undefined)

/** "{env:NAME}" is resolved only now, because these settings are stored as written. */
export const resolveVariables = (text: string) =>
  text.replace(/\{env:([^}]+)\}/g, (_, name: string) => process.env[name] ?? "")

/** Whether requests can be authenticated without a sign-in. */
export const hasOwnKey = (provider: ProviderV2) =>
  configuredKey(provider) !== undefined || Object.keys(headersOf(provider)).some(isSensitiveName)

/** In configurations without a package, the headers are part of the body. */
const headersOf = ({ request: { headers, body } }: ProviderV2) => ({ ...(body["headers"] as object), ...headers })
