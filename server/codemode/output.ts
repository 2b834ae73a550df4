// Keeps the result of a script small enough for the model to read.

export interface BoundedValue {
  readonly value: unknown
  /** How much of the limit it uses up. */
  readonly bytes: number
  readonly isCut: boolean
}

export function boundValue(value: unknown, maxBytes: number): BoundedValue {
  const text = JSON.stringify(value) ?? "null"
  const bytes = Buffer.byteLength(text)
  if (bytes <= maxBytes) return { value, bytes, isCut: false }
  const marker = ` [result truncated: ${bytes} bytes exceeds the ${maxBytes}-byte output limit; return a smaller value]`
  return { value: firstBytes(text, maxBytes) + marker, bytes: maxBytes, isCut: true }
}

/** `stream` leaves out a character that the cut goes through. */
const firstBytes = (text: string, maxBytes: number) =>
  new TextDecoder().decode(Buffer.from(text.slice(0, maxBytes)).subarray(0, maxBytes), { stream: true })

/** The first lines, as many as there is room for. `total` counts those that were never kept as well. */
export function boundLogs(lines: readonly string[], total: number, maxBytes: number) {
  let room = maxBytes
  const overflow = lines.findIndex((line) => (room -= Buffer.byteLength(line) + 1) < 0)
  const kept = overflow === -1 ? lines : lines.slice(0, overflow)
  if (kept.length === total) return { lines: kept, isCut: false }
  return { lines: [...kept, `[logs truncated: showing ${kept.length} of ${total} lines]`], isCut: true }
}
