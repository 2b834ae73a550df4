// How much of a tool's output goes to the model.

import { defaultToolOutput } from "#common/records/config/config.ts"

export interface Limits {
  readonly maxLines: number
  /** Counted in UTF-8. */
  readonly maxBytes: number
}

/** Fills in the defaults for the setting `tool_output`. */
export const limitsFrom = (
  settings: { readonly max_lines?: number | undefined; readonly max_bytes?: number | undefined } = {}
): Limits => ({
  maxLines: settings.max_lines ?? defaultToolOutput.max_lines,
  maxBytes: settings.max_bytes ?? defaultToolOutput.max_bytes
})

export const fits = (text: string, { maxLines, maxBytes }: Limits) =>
  Buffer.byteLength(text) <= maxBytes && text.split("\n").length <= maxLines

/** Returns the beginning of a text, without half a character at its end. */
export function firstBytes(text: string, maxBytes: number) {
  const bytes = Buffer.from(text.slice(0, maxBytes))
  let end = Math.min(maxBytes, bytes.length)
  while (end > 0 && isInsideCharacter(bytes, end)) end--
  return bytes.toString("utf8", 0, end)
}

/** Returns the end of a text, without half a character at its beginning. */
export function lastBytes(text: string, maxBytes: number) {
  const bytes = Buffer.from(text.slice(-maxBytes))
  let start = Math.max(bytes.length - maxBytes, 0)
  while (isInsideCharacter(bytes, start)) start++
  return bytes.toString("utf8", start)
}

const isInsideCharacter = (bytes: Buffer, at: number) => at < bytes.length && (bytes[at]! & 0xc0) === 0x80
