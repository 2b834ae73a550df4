// Shortens a long text to its beginning and end.

import { Record } from "effect"
import { isRecord } from "#common/json.ts"
import { firstBytes, lastBytes } from "#server/tool/output-limits.ts"

/** `tail` is empty if the whole text fits or `maxLines` is 1. */
export function preview(text: string, maxLines: number, maxBytes: number) {
  const lines = text.split("\n")
  const isShort = lines.length <= maxLines
  const head = isShort ? text : lines.slice(0, Math.ceil(maxLines / 2)).join("\n")
  const tail = isShort || maxLines < 2 ? "" : lines.slice(-Math.floor(maxLines / 2)).join("\n")
  const sample = isShort || maxLines < 2 ? head : `${head}\n${tail}`
  if (Buffer.byteLength(sample) <= maxBytes) return { head, tail }
  return { head: firstBytes(sample, Math.ceil(maxBytes / 2)), tail: lastBytes(sample, Math.floor(maxBytes / 2)) }
}

/** Stands on both sides of the marker. */
const separator = "\n\n"
/** In bytes and also in lines, as there are only line feeds. */
const separatorsLength = 2 * separator.length

/** Returns the beginning and end with a marker between them. The whole result stays within both limits. */
export function boundedPreview(text: string, marker: string, maxLines: number, maxBytes: number) {
  const markerBytes = Buffer.byteLength(marker)
  if (maxLines <= separatorsLength || maxBytes <= markerBytes + separatorsLength) {
    return firstBytes(marker, maxBytes).split("\n").slice(0, maxLines).join("\n")
  }
  const { head, tail } = preview(text, maxLines - separatorsLength, maxBytes - markerBytes - separatorsLength)
  return [head, marker, ...(tail === "" ? [] : [tail])].join(separator)
}

/** Shortens texts and lists in JSON data to about `length` characters in total. */
export function shortenData(data: unknown, length: number) {
  let remainingLength = length
  const shortenValue = (value: unknown): unknown => {
    if (isRecord(value)) return Record.map(value, shortenValue)
    if (Array.isArray(value)) return value.flatMap((item) => (remainingLength-- > 0 ? [shortenValue(item)] : []))
    if (typeof value !== "string") return value
    const kept = value.slice(0, Math.max(remainingLength, 0)).toWellFormed()
    remainingLength -= value.length
    return kept
  }
  return shortenValue(data)
}
