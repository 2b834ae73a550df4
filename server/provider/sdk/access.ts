// Where a model is found and how we prove who we are, and what can be seen to be wrong with that before any request.

import { type ProviderInfo, type ProviderModel } from "#common/provider.ts"
import { fetchOverride } from "#server/provider/http.ts"
import { isServedBy } from "#server/provider/package.ts"

export interface Access {
  readonly baseURL?: string
  readonly apiKey?: string
  readonly headers: Readonly<Record<string, string>>
}

export const accessTo = (
  { key, options }: ProviderInfo,
  { api, headers }: ProviderModel,
  variable: (name: string) => string | undefined
): Access => {
  const baseURL = fillIn(`${options["baseURL"] || api.url}`, variable).trim()
  // "{env:NAME}" of a variable that is not set leaves an empty text.
  const apiKey = options["apiKey"] || key
  return {
    ...(baseURL !== "" && { baseURL }),
    ...(typeof apiKey === "string" && { apiKey: apiKey.trim() }),
    headers: { ...(options["headers"] as Access["headers"] | undefined), ...headers }
  }
}

/** Replaces "${NAME}" by the variable's value, where there is one. */
const fillIn = (url: string, variable: (name: string) => string | undefined) =>
  url.replace(/\$\{(\w+)\}/g, (placeholder, name: string) => variable(name) ?? placeholder)

/** The setting with which no request could leave, and what is wrong with it. */
export const slipIn = (provider: ProviderInfo, model: ProviderModel, { baseURL, apiKey = "", headers }: Access) => {
  if (baseURL === undefined && isServedBy(model, "compatible")) return { setting: "baseURL", fault: "is missing" }
  // A plugin that sends the requests itself has its own idea of addresses and keys.
  if (fetchOverride(provider.options) !== undefined) return undefined
  if (baseURL !== undefined && !/^https?:\/\/[^/]/i.test(baseURL)) {
    return { setting: "baseURL", fault: 'has to begin with "https://" or "http://"' }
  }
  const fault = "holds characters that cannot be sent, such as Chinese ones or a line break"
  if (/[^ -~]/.test(apiKey)) return { setting: "apiKey", fault }
  const header = Object.keys(headers).find((name) => /[^\t -\xff]/.test(`${headers[name]}`.trim()))
  return header === undefined ? undefined : { setting: `headers.${header}`, fault }
}
