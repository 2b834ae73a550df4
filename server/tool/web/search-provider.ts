// The web search services. Each is called as a tool of a hosted MCP server.

import { Effect, Option, Schema } from "effect"
import type { JsonRecord } from "#common/json.ts"
import { retryAfterMs } from "#server/llm/http-failure.ts"
import { maskSecrets } from "#server/llm/secrets.ts"
import { ToolCallError } from "#server/tool/call-error.ts"
import type { ToolContext } from "#server/tool/tool.ts"
import { checkStatus, readBody, sendRequest, withTimeout } from "#server/tool/web/download.ts"

type WebSearchProvider = "exa" | "parallel"

interface WebSearchSwitches {
  readonly exa?: boolean
  readonly parallel?: boolean
}

interface WebSearch {
  readonly query: string
  readonly numResults?: number
}

type Caller = Pick<ToolContext, "sessionID" | "extra">

interface Service {
  readonly label: string
  readonly address: string
  /** The environment variables with another address for the service, and with the user's key. */
  readonly addressVariable: string
  readonly keyVariable: string
  readonly authorize: (key: string) => { readonly query?: string; readonly headers?: Record<string, string> }
  readonly tool: string
  readonly args: (search: WebSearch, caller: Caller) => JsonRecord
}

export const webSearchProviders: Readonly<Record<WebSearchProvider, Service>> = {
  exa: {
    label: "Exa Web Search",
    address: "https://mcp.exa.ai/mcp",
    addressVariable: "KESTRUNE_EXA_URL",
    keyVariable: "EXA_API_KEY",
    authorize: (key) => ({ query: `exaApiKey=${encodeURIComponent(key)}` }),
    tool: "web_search_exa",
    args: ({ query, numResults }) => ({ query, numResults: numResults || 8 })
  },
  parallel: {
    label: "Parallel Web Search",
    address: "https://search.parallel.ai/mcp",
    addressVariable: "KESTRUNE_PARALLEL_URL",
    keyVariable: "PARALLEL_API_KEY",
    authorize: (key) => ({ headers: { Authorization: `Bearer ${key}` } }),
    tool: "web_search",
    args: ({ query }, { sessionID, extra: { model } }) => ({
      objective: query,
      search_queries: [query],
      session_id: sessionID,
      ...(model !== undefined && { model_name: model.api.id.slice(0, 100) })
    })
  }
}

export const webSearchEnabled = (providerID: string, { exa = false, parallel = false }: WebSearchSwitches = {}) =>
  providerID === "kestrune" || providerID === "kestrune-go" || exa || parallel

/**
 * The provider chosen in the environment, or the only one with an address there: such users don't want their queries to
 * go elsewhere.
 */
function chosenProvider(): WebSearchProvider | undefined {
  const name = process.env["KESTRUNE_WEBSEARCH_PROVIDER"]
  if (name === "exa" || name === "parallel") return name
  const [only, ...others] = (["exa", "parallel"] as const).filter(
    (name) => process.env[webSearchProviders[name].addressVariable]
  )
  return others.length === 0 ? only : undefined
}

/** Without a choice, sessions are distributed by their id, so that each one keeps its provider. */
export function selectWebSearchProvider(sessionID: string, switches: WebSearchSwitches): WebSearchProvider {
  const chosen = chosenProvider()
  if (chosen !== undefined) return chosen
  if (switches.parallel) return "parallel"
  return switches.exa || sessionID === "" || fnv1a(sessionID) % 2 === 0 ? "exa" : "parallel"
}

const fnv1a = (text: string) =>
  text.split("").reduce((hash, unit) => Math.imul(hash ^ unit.charCodeAt(0), 0x01000193), 0x811c9dc5) >>> 0

/** Fails if the environment contains an invalid address. */
export function addressOf(provider: WebSearchProvider) {
  const { label, address: defaultAddress, addressVariable } = webSearchProviders[provider]
  const address = process.env[addressVariable] || defaultAddress
  return URL.canParse(address)
    ? Effect.succeed(address)
    : Effect.fail(
        new ToolCallError({ reason: "notSetUp", message: `${label}: ${addressVariable} has to hold a web address.` })
      )
}

/** Without a key, the services answer only a few searches a second. */
const maxWaitMs = 10_000

/** Returns the service's text, or undefined if it found nothing. */
export const callProvider = Effect.fnUntraced(function* (
  provider: WebSearchProvider,
  search: WebSearch,
  caller: Caller
) {
  const { label, keyVariable, authorize, tool, args } = webSearchProviders[provider]
  const address = yield* addressOf(provider)
  const key = process.env[keyVariable] || undefined
  const { query, headers = {} } = key ? authorize(key) : {}
  const url = query === undefined ? address : `${address}${address.includes("?") ? "&" : "?"}${query}`
  const call = { jsonrpc: "2.0", id: 1, method: "tools/call", params: { name: tool, arguments: args(search, caller) } }
  const request = sendRequest(url, {
    method: "POST",
    headers: { ...headers, Accept: "application/json, text/event-stream", "Content-Type": "application/json" },
    body: JSON.stringify(call)
  })
  return yield* request.pipe(
    Effect.flatMap((response) => {
      const waitMs = response.status === 429 ? retryAfterMs(Object.fromEntries(response.headers)) : undefined
      return waitMs !== undefined && waitMs <= maxWaitMs ? Effect.delay(request, waitMs) : Effect.succeed(response)
    }),
    Effect.flatMap((response) => {
      const isRefused = key === undefined && response.status < 500
      return Effect.mapError(readAnswer(response), (error) => (isRefused ? withHint(error, keyVariable) : error))
    }),
    withTimeout(25_000),
    Effect.mapError(
      ({ reason, message }) =>
        new ToolCallError({ reason, message: `${label}: ${maskSecrets(message, { url, headers })}` })
    )
  )
})

function withHint({ reason, message }: ToolCallError, keyVariable: string) {
  const hint = `\nWith a key in the environment variable ${keyVariable}, the limits are higher.`
  return new ToolCallError({ reason, message: reason === "request" ? message + hint : message })
}

/** Reads refusals too, because the services explain them. */
const readAnswer = Effect.fnUntraced(function* (response: Response) {
  const body = yield* readBody(response)
  const text = yield* parseResponse(body.toString())
  yield* checkStatus(response)
  return text
})

const Content = Schema.Array(Schema.Struct({ text: Schema.optionalKey(Schema.String) }))
const Payload = Schema.Union([
  Schema.Struct({ result: Schema.Struct({ content: Content, isError: Schema.optionalKey(Schema.Boolean) }) }),
  Schema.Struct({ error: Schema.Struct({ message: Schema.String }) })
])

/** Parses the answer, which is JSON or server-sent events. Fails for errors, which are not the same as no results. */
const parseResponse = Effect.fn("McpWebSearch.parseResponse")(function* (body: string) {
  const decode = Schema.decodeOption(Schema.fromJsonString(Payload))
  const events = body.split("\n").flatMap((line) => (line.startsWith("data: ") ? [line.slice(6)] : []))
  for (const payload of [body, ...events].flatMap((text) => Option.toArray(decode(text)))) {
    if ("error" in payload) return yield* new ToolCallError({ reason: "request", message: payload.error.message })
    const text = payload.result.content.flatMap(({ text }) => text || []).join("\n\n")
    if (payload.result.isError) return yield* new ToolCallError({ reason: "request", message: text })
    if (text !== "") return text
  }
  return undefined
})
