// Lists the models of an OpenAI-compatible service. Runs in the main process, or in the page if that runs in a browser.

import { isChatModel } from "#common/model-use.ts"

export interface DiscoveryInput {
  baseURL: string
  apiKey: string
  headers: Record<string, string>
}

export interface DiscoveredModel {
  id: string
  name: string
}

export type DiscoveryFailure =
  | { error: "invalidURL" | "invalidHeaders" | "environmentKey" | "network" | "invalidResponse" }
  | { error: "http"; status: number }
export type DiscoveryResult = { models: DiscoveredModel[] } | DiscoveryFailure

interface Catalog {
  url: string
  listField: string
  idField: string
}

type Fetch = (url: string, init: RequestInit) => Promise<Response>

/** Services with a public list of models, by base address. They are requested without credentials. */
const PUBLIC_CATALOGS: Record<string, Catalog> = {
  "https://openrouter.ai/api/v1": { url: "https://openrouter.ai/api/v1/models", listField: "data", idField: "id" }
}
const AUTHORIZATION_HEADERS = new Set(["authorization", "api-key", "x-api-key", "x-goog-api-key"])
const TRANSIENT_STATUSES = new Set([408, 429, 500, 502, 503, 504])
const MAX_BODY_BYTES = 4 * 1024 * 1024

export async function fetchCustomProviderModels(
  input: DiscoveryInput,
  fetch: Fetch,
  signal?: AbortSignal
): Promise<DiscoveryResult> {
  const url = parseBaseURL(input.baseURL)
  if (!url) return { error: "invalidURL" }
  const catalog = publicCatalog(input.baseURL)
  if (catalog) return readCatalog(catalog, fetch, signal)

  const headers = requestHeaders(input)
  if ("error" in headers) return headers
  url.pathname = `${url.pathname.replace(/\/$/, "")}/models`
  const list = await requestModelList({ url: url.href, headers, listField: "data", timeoutMs: 15_000, fetch, signal })
  return "error" in list ? list : modelsOf(list.data, "id")
}

/** Returns the URL if it is an http or https address without credentials. */
export function parseBaseURL(text: string) {
  const url = URL.parse(text.trim())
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

async function readCatalog(catalog: Catalog, fetch: Fetch, signal: AbortSignal | undefined) {
  const headers = new Headers({ Accept: "application/json" })
  const ask = () => requestModelList({ ...catalog, headers, timeoutMs: 8000, fetch, signal })
  const first = await ask()
  const list = "error" in first && isTransient(first) ? await ask() : first
  return "error" in list ? list : modelsOf(list.data, catalog.idField)
}

const isTransient = (failure: DiscoveryFailure) =>
  failure.error === "network" || (failure.error === "http" && TRANSIENT_STATUSES.has(failure.status))

function requestHeaders(input: DiscoveryInput): Headers | DiscoveryFailure {
  const { key, env } = parseKeyField(input.apiKey)
  const headers = new Headers({ Accept: "application/json" })
  try {
    for (const [name, value] of Object.entries(input.headers)) headers.set(name, value)
    if (key && !headers.has("authorization")) headers.set("Authorization", `Bearer ${key}`)
  } catch {
    return { error: "invalidHeaders" }
  }
  return env && !Object.keys(input.headers).some(isAuthorizationHeader) ? { error: "environmentKey" } : headers
}

async function requestModelList(options: {
  url: string
  headers: Headers
  listField: string
  timeoutMs: number
  fetch: Fetch
  signal: AbortSignal | undefined
}): Promise<{ data: unknown[] } | DiscoveryFailure> {
  const { url, headers, fetch } = options
  if (options.signal?.aborted) return { error: "network" }
  const signal = AbortSignal.any([AbortSignal.timeout(options.timeoutMs), ...(options.signal ? [options.signal] : [])])
  try {
    // A redirect could send the key to another host.
    const response = await fetch(url, { headers, signal, credentials: "omit", redirect: "error" })
    if (!response.ok) {
      await response.body?.cancel()
      return { error: "http", status: response.status }
    }
    const data = member(JSON.parse((await readModelListBody(response)) ?? ""), options.listField)
    return Array.isArray(data) ? { data } : { error: "invalidResponse" }
  } catch (error) {
    return { error: error instanceof SyntaxError ? "invalidResponse" : "network" }
  }
}

async function readModelListBody(response: Response) {
  const reader = response.body?.getReader()
  if (!reader) return undefined
  const decoder = new TextDecoder()
  let text = ""
  let bytes = 0
  try {
    for (let chunk = await reader.read(); !chunk.done; chunk = await reader.read()) {
      bytes += chunk.value.byteLength
      if (bytes > MAX_BODY_BYTES) return undefined
      text += decoder.decode(chunk.value, { stream: true })
    }
    return text + decoder.decode()
  } finally {
    await reader.cancel()
  }
}

function modelsOf(items: unknown[], idField: string): DiscoveryResult {
  const models = new Map<string, DiscoveredModel>()
  for (const item of items) {
    const id = trimText(member(item, idField))
    if (id && !models.has(id)) models.set(id, { id, name: trimText(member(item, "name")) || id })
  }
  if (items.length > 0 && models.size === 0) return { error: "invalidResponse" }
  const chatModels = [...models.values()].filter(({ id }) => isChatModel(id))
  return { models: chatModels.sort((a, b) => a.name.localeCompare(b.name)) }
}

const member = (value: unknown, name: string): unknown =>
  value instanceof Object ? Reflect.get(value, name) : undefined
const trimText = (value: unknown) => (typeof value === "string" ? value.trim() : "")
