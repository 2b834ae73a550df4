// Truncates the result and the log of a script, so that the model can read them.

import { firstBytes } from "#server/tool/output-limits.ts"

export interface TruncatedValue {
  readonly value: unknown
  /** The part of the limit that the value uses. */
  readonly bytes: number
  readonly isCut: boolean
}

export function truncateValue(value: unknown, maxBytes: number): TruncatedValue {
  const text = JSON.stringify(value) ?? "null"
  const bytes = Buffer.byteLength(text)
  if (bytes <= maxBytes) return { value, bytes, isCut: false }
  const marker = ` [result truncated: ${bytes} bytes exceeds the ${maxBytes}-byte output limit; return a smaller value]`
  return { value: firstBytes(text, maxBytes) + marker, bytes: maxBytes, isCut: true }
}

/** Returns the first lines that fit. `total` also counts lines that were not kept. */
export function truncateLogs(lines: readonly string[], total: number, maxBytes: number) {
  let remainingBytes = maxBytes
  const overflow = lines.findIndex((line) => (remainingBytes -= Buffer.byteLength(line) + 1) < 0)
  const shown = overflow === -1 ? lines : lines.slice(0, overflow)
  if (shown.length === total) return { lines: shown, isCut: false }
  return { lines: [...shown, `[logs truncated: showing ${shown.length} of ${total} lines]`], isCut: true }
}
