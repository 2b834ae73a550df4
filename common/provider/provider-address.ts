// Reads what the user enters to connect an OpenAI-compatible service.

export interface Catalog {
  url: string
  listField: string
  idField: string
}

/** Services with a public list of models, by base address. They are requested without credentials. */
const PUBLIC_CATALOGS: Record<string, Catalog> = {
  "https://openrouter.ai/api/v1": { url: "https://openrouter.ai/api/v1/models", listField: "data", idField: "id" }
}
/** Claude's own service, which has a protocol of its own. */
export const CLAUDE_HOST = "api.anthropic.com"
/** Claude's address is often given without its version. */
export const withClaudeVersion = (address: string) => address.replace(/^(https:\/\/api\.anthropic\.com)\/?$/, "$1/v1")
const AUTHORIZATION_HEADERS = new Set(["authorization", "api-key", "x-api-key", "x-goog-api-key"])

/** Returns the URL if it is an http or https address without credentials. */
export function parseBaseURL(text: string) {
  const url = URL.parse(withClaudeVersion(text.trim()))
  return url && /^https?:$/.test(url.protocol) && !url.username && !url.password ? url : undefined
}

export const publicCatalog = (baseURL: string): Catalog | undefined =>
  PUBLIC_CATALOGS[parseBaseURL(baseURL)?.href.replace(/\/$/, "") ?? ""]

/** Parses the key field, which contains either a key or "{env:NAME}" for a variable of the agent server. */
export function parseKeyField(text: string): { key?: string; env?: string } {
  const key = text.trim()
  const env = /^\{env:\s*(\w+)\s*\}$/.exec(key)?.[1]
  if (env) return { env }
  return key ? { key } : {}
}

export const isAuthorizationHeader = (name: string) => AUTHORIZATION_HEADERS.has(name.trim().toLowerCase())
