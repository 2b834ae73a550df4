// Merges options from several layers. Later layers take precedence. The result is undefined if no layer sets anything.

import { isRecord, type JsonRecord } from "#common/json.ts"
import type { LLMRequest, ProtocolRequest } from "#server/llm/model.ts"
import type { CallOptions, GenerationOptions, HttpOptions, ProviderOptions, StringRecord } from "#server/llm/request.ts"

type Layers<Options> = readonly (Options | undefined)[]

export function resolveRequestOptions(request: LLMRequest): ProtocolRequest {
  const { route, defaults } = request.model
  const { generation = {}, providerOptions = {}, http } = mergeCallOptions(route.defaults, defaults, request)
  return { ...request, generation, providerOptions, http }
}

export const mergeCallOptions = (...layers: Layers<CallOptions>): CallOptions => ({
  generation: mergeGenerationOptions(...layers.map((layer) => layer?.generation)),
  providerOptions: mergeProviderOptions(...layers.map((layer) => layer?.providerOptions)),
  http: mergeHttpOptions(...layers.map((layer) => layer?.http))
})

export function mergeJsonRecords(...layers: Layers<JsonRecord>): JsonRecord | undefined {
  const defined = layers.filter((layer) => layer !== undefined)
  const merged = mergeRecords(...defined)
  const size = Object.keys(merged).length
  if (size === 0) return undefined
  return defined.length === 1 && Object.keys(defined[0]!).length === size ? defined[0] : merged
}

export const mergeStringRecords = (...layers: Layers<StringRecord>) =>
  mergeJsonRecords(...layers) as StringRecord | undefined

const mergeGenerationOptions = (...layers: Layers<GenerationOptions>): GenerationOptions | undefined =>
  mergeJsonRecords(...layers.map((layer) => ({ ...layer })))

export function mergeProviderOptions(...layers: Layers<ProviderOptions>) {
  const families = layers.flatMap((layer) => Object.keys(layer ?? {}))
  const merged = families.map((family) => [family, mergeJsonRecords(...layers.map((layer) => layer?.[family]))])
  return mergeJsonRecords(Object.fromEntries(merged)) as ProviderOptions | undefined
}

export const mergeHttpOptions = (...layers: Layers<HttpOptions>): HttpOptions | undefined =>
  mergeJsonRecords({
    body: mergeJsonRecords(...layers.map((layer) => layer?.body)),
    headers: mergeStringRecords(...layers.map((layer) => layer?.headers)),
    query: mergeStringRecords(...layers.map((layer) => layer?.query))
  })

/** Merges records deeply. Later values win, unless they are undefined. Arrays and other values are replaced. */
export function mergeRecords(...records: readonly JsonRecord[]): JsonRecord {
  const merged: Record<string, unknown> = {}
  for (const record of records) {
    for (const [name, value] of Object.entries(record)) {
      if (value === undefined) continue
      const known = merged[name]
      merged[name] = isRecord(known) && isRecord(value) ? mergeRecords(known, value) : value
    }
  }
  return merged
}
