// Checks of what a provider has sent, made where it is used. Whatever is not as it should be counts as not sent.

import { withoutAbsent } from "#common/json.ts"
import { type Usage } from "#server/llm/event.ts"
import { type ProviderMetadata } from "#server/llm/tool-output.ts"

/** A text that says something. */
export const textIn = (value: unknown): string | undefined =>
  typeof value === "string" && value !== "" ? value : undefined

const countIn = (value: unknown) => (typeof value === "number" && value >= 0 ? value : undefined)

/** For counts that are told in parts. */
export const sumIn = (...values: ReadonlyArray<unknown>): number | undefined => {
  const counts = values.map(countIn).filter((count) => count !== undefined)
  return counts.length > 0 ? counts.reduce((sum, count) => sum + count) : undefined
}

/** A provider's counts in our terms: input includes what the cache has read or written, output includes thinking. */
export const usageIn = (told: {
  readonly input: unknown
  readonly output: unknown
  readonly cacheRead?: unknown
  readonly cacheWrite?: unknown
  readonly reasoning?: unknown
  readonly total?: unknown
  readonly providerMetadata: ProviderMetadata
}): Usage => {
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
