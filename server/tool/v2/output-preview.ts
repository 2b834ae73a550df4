// Shortens a long text to its beginning and end.

import { Record } from "effect"
import { isRecord } from "#common/json.ts"

/** `tail` is empty if the whole text fits or `maxLines` is 1. */
export function preview(text: string, maxLines: number, maxBytes: number) {
  const lines = text.split("\n")
  const isShort = lines.length <= maxLines
  const head = isShort ? text : lines.slice(0, Math.ceil(maxLines / 2)).join("\n")
  const tail = isShort || maxLines < 2 ? "" : lines.slice(-Math.floor(maxLines / 2)).join("\n")
  const sample = Buffer.from(isShort || maxLines < 2 ? head : `${head}\n${tail}`)
  if (sample.length <= maxBytes) return { head, tail }
  return {
    head: sample.toString("utf8", 0, characterStart(sample, Math.ceil(maxBytes / 2), -1)),
    tail: sample.toString("utf8", characterStart(sample, sample.length - Math.floor(maxBytes / 2), 1))
  }
}

/** Returns the beginning and end with a marker between them. The whole result stays within both limits. */
export function boundedPreview(text: string, marker: string, maxLines: number, maxBytes: number) {
  const bytes = Buffer.from(marker)
  if (maxLines <= 4 || maxBytes <= bytes.length + 4) {
    const end = characterStart(bytes, Math.min(maxBytes, bytes.length), -1)
    return bytes.toString("utf8", 0, end).split("\n").slice(0, maxLines).join("\n")
  }
  const { head, tail } = preview(text, maxLines - 4, maxBytes - bytes.length - 4)
  return [head, marker, ...(tail === "" ? [] : [tail])].join("\n\n")
}

/** Shortens texts and lists in JSON data to about `length` characters in total. */
export function excerpt(data: unknown, length: number) {
  let room = length
  const take = (value: unknown): unknown => {
    if (isRecord(value)) return Record.map(value, take)
    if (Array.isArray(value)) return value.flatMap((item) => (room-- > 0 ? [take(item)] : []))
    if (typeof value !== "string") return value
    const kept = value.slice(0, Math.max(room, 0)).toWellFormed()
    room -= value.length
    return kept
  }
  return take(data)
}

/** Moves an offset in the given direction until it doesn't split a UTF-8 character. */
function characterStart(bytes: Buffer, at: number, step: 1 | -1) {
  let start = at
  while (start > 0 && start < bytes.length && (bytes[start]! & 0xc0) === 0x80) start += step
  return start
}
