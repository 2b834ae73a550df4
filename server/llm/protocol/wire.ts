// Checks of what a provider has sent, made where it is used. Whatever is not as it should be counts as not sent.

import { isRecord, type JsonRecord, withoutAbsent } from "#common/json.ts"
import type { Usage } from "#server/llm/event.ts"
import type { ProviderMetadata } from "#server/llm/tool-output.ts"

/** A text that says something. */
export const textIn = (value: unknown): string | undefined =>
  typeof value === "string" && value !== "" ? value : undefined

/** Some servers number what has a name elsewhere. */
export const nameIn = (value: unknown) => (typeof value === "number" ? `${value}` : value)

/** Others write their numbers as text. */
export function countIn(value: unknown): number | undefined {
  const count = typeof value === "string" && value.trim() !== "" ? Number(value) : value
  return typeof count === "number" && count >= 0 ? count : undefined
}

/** All counts of a record as numbers, also those in records of it. */
export const countsIn = (counts: unknown): JsonRecord | undefined =>
  isRecord(counts)
    ? Object.fromEntries(
        Object.entries(counts).map(([name, value]) => [name, countsIn(value) ?? countIn(value) ?? value])
      )
    : undefined

/** For counts that are told in parts. */
export function sumIn(...values: readonly unknown[]): number | undefined {
  const counts = values.map(countIn).filter((count) => count !== undefined)
  return counts.length > 0 ? counts.reduce((sum, count) => sum + count) : undefined
}

/** A provider's counts in our terms: input includes what the cache has read or written, output includes thinking. */
export function usageIn(told: {
  readonly input: unknown
  readonly output: unknown
  readonly cacheRead?: unknown
  readonly cacheWrite?: unknown
  readonly reasoning?: unknown
  readonly total?: unknown
  readonly providerMetadata: ProviderMetadata
}): Usage {
  const inputTokens = countIn(told.input)
  const outputTokens = countIn(told.output)
  const cacheReadInputTokens = countIn(told.cacheRead)
  const cacheWriteInputTokens = countIn(told.cacheWrite)
  const cached = (cacheReadInputTokens ?? 0) + (cacheWriteInputTokens ?? 0)
  const counts = {
    inputTokens,
    outputTokens,
    nonCachedInputTokens: inputTokens && Math.max(inputTokens - cached, 0),
    cacheReadInputTokens,
    cacheWriteInputTokens,
    reasoningTokens: countIn(told.reasoning),
    totalTokens:
      countIn(told.total) ??
      (inputTokens !== undefined && outputTokens !== undefined ? inputTokens + outputTokens : undefined),
    providerMetadata: told.providerMetadata
  }
  return withoutAbsent(counts)
}
