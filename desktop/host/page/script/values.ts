// Converts values that structured clone supports to JSON text and back. The same code runs in pages and in the main
// process.

type Packed = null | boolean | number | string | Packed[] | { [key: string]: Packed }
/** Passed in, because Node 24 doesn't have `toBase64` yet, and a page doesn't have `Buffer`. */
type Base64 = { encode(bytes: Uint8Array): string; decode(text: string): Uint8Array }

export default function values(base64: Base64) {
  const kinds: Record<string, (text: string) => unknown> = {
    undefined: () => undefined,
    bigint: BigInt,
    number: Number,
    date: (text) => new Date(Number(text)),
    bytes: (text) => base64.decode(text),
    buffer: (text) => base64.decode(text).buffer,
    map: (text) => new Map(unpack<[unknown, unknown][]>(text)),
    set: (text) => new Set(unpack<unknown[]>(text)),
    entries: (text) => Object.fromEntries(unpack<[string, unknown][]>(text)),
    error: (text) => Object.assign(new Error(), unpack<object>(text))
  }

  /** Values that JSON doesn't support become `{ $: kind, text }`. */
  function toJSON(value: unknown): Packed {
    const tagged = ($: string, text = "") => ({ $, text })
    if (value === null || typeof value === "string" || typeof value === "boolean") return value
    if (typeof value === "number") return Number.isFinite(value) ? value : tagged("number", String(value))
    if (typeof value === "bigint") return tagged("bigint", String(value))
    if (value === undefined) return tagged("undefined")
    if (typeof value !== "object" || value instanceof Promise) throw new Error("An object could not be cloned.")
    if (Array.isArray(value)) return Array.from(value, toJSON)
    if (ArrayBuffer.isView(value))
      return tagged("bytes", base64.encode(new Uint8Array(value.buffer, value.byteOffset, value.byteLength)))
    if (value instanceof ArrayBuffer) return tagged("buffer", base64.encode(new Uint8Array(value)))
    if (value instanceof Date) return tagged("date", String(value.getTime()))
    if (value instanceof Map) return tagged("map", pack([...value]))
    if (value instanceof Set) return tagged("set", pack([...value]))
    if (value instanceof Error)
      return tagged("error", pack({ name: value.name, message: value.message, stack: value.stack }))
    const entries = Object.entries(value)
    return "$" in value
      ? tagged("entries", pack(entries))
      : Object.fromEntries(entries.map(([key, item]) => [key, toJSON(item)]))
  }

  function fromJSON(value: Packed): unknown {
    if (value === null || typeof value !== "object") return value
    if (Array.isArray(value)) return value.map(fromJSON)
    const { $, text } = value
    if (typeof $ === "string" && typeof text === "string") return kinds[$]?.(text)
    return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, fromJSON(item)]))
  }

  const pack = (value: unknown): string => JSON.stringify(toJSON(value))
  const unpack = <Value>(text: string) => fromJSON(JSON.parse(text)) as Value
  return { pack, unpack }
}
