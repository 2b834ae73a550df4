// Turns a file's content into a data URL for an <img> or <audio> element.

import { extensionOf } from "#common/file-name/file-type.ts"
import type { FileContent } from "#common/records/file.ts"
import { artifactKind } from "#renderer/content/artifact/kind.ts"

export type MediaKind = "image" | "audio" | "svg"
/** A string is a data URL. */
export type MediaValue = string | Pick<FileContent, "type" | "content" | "encoding" | "mimeType">

const SVG = "image/svg+xml"
const prefixes = { svg: SVG, image: "image/", audio: "audio/" }

export function mediaKindFromPath(path: string): MediaKind | undefined {
  if (!path.includes(".")) return undefined
  // SVG is decided by extension first, because it has its own kind here whatever `artifactKind`
  // returns.
  const kind = extensionOf(path) === "svg" ? "svg" : artifactKind(path)
  return kind === "svg" || kind === "image" || kind === "audio" ? kind : undefined
}

/**
 * Base64 content works for each kind if its MIME type fits. Plain text works only for SVG. A
 * missing MIME type gives "data:;base64,", which fails the prefix check and returns undefined.
 */
export function dataUrlFromMediaValue(value: MediaValue | undefined, kind: MediaKind) {
  if (value === undefined) return undefined
  if (typeof value === "string") return validDataUrl(value, kind)
  const mime = normalizeMimeType(value.mimeType)
  if (value.encoding === "base64") return validDataUrl(`data:${mime};base64,${value.content}`, kind)
  return kind === "svg" && mime === SVG
    ? `data:${SVG};charset=utf-8,${encodeURIComponent(value.content.toWellFormed())}`
    : undefined
}

export function svgTextFromValue(value: MediaValue | undefined) {
  if (typeof value !== "object" || normalizeMimeType(value.mimeType) !== SVG) return undefined
  if (value.encoding !== "base64") return value.content
  try {
    // `atob` yields one character per byte. The bytes are decoded as UTF-8 afterwards, or "é"
    // would come out as two characters.
    return new TextDecoder().decode(Uint8Array.from(atob(value.content), (byte) => byte.charCodeAt(0)))
  } catch (error) {
    console.warn("A drawing is not valid base64", error)
    return undefined
  }
}

/**
 * An empty string or empty content counts as no value.
 */
export const hasMediaValue = (value: MediaValue | undefined) =>
  Boolean(typeof value === "object" ? value.content : value)

/** Returns undefined for another kind of media. Browsers don't play the two "x-" types under those names. */
const validDataUrl = (url: string, kind: MediaKind) =>
  url.startsWith(`data:${prefixes[kind]}`)
    ? url.replace(/^data:audio\/x-aac;/, "data:audio/aac;").replace(/^data:audio\/x-m4a;/, "data:audio/mp4;")
    : undefined

/**
 * Drops parameters and case: "Image/PNG; q=1" becomes "image/png".
 */
const normalizeMimeType = (type = "") => type.replace(/;.*/, "").trim().toLowerCase()
