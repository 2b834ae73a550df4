import type { ModelV2, ProviderV2 } from "#common/v2/provider.ts"
import { isSensitiveName } from "#server/llm/sensitive-name.ts"

/** The key that the configuration names. Packages take it as a setting, other providers in the body. */
export const configuredKey = ({ api, request: { body } }: Pick<ProviderV2 | ModelV2, "api" | "request">) =>
  [body["apiKey"], api.settings?.["apiKey"]].flatMap((key) =>
    typeof key === "string" ? (inVariable(key) ?? []) : []
  )[0]

/** Nothing else in these settings stands for a variable, but here the words themselves can't be meant. */
function inVariable(key: string) {
  const [, name] = /^\{env:([^}]+)\}$/.exec(key) ?? []
  return name === undefined ? key : process.env[name] || undefined
}

/** Whether requests can prove who sends them without anybody signing in. */
export const hasOwnKey = (provider: ProviderV2) =>
  configuredKey(provider) !== undefined || Object.keys(headersOf(provider)).some(isSensitiveName)

/** Configurations without a package have their headers among the members of the body. */
const headersOf = ({ request: { headers, body } }: ProviderV2) => ({ ...(body["headers"] as object), ...headers })
