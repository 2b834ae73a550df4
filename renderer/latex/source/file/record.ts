// Checks what the service answers when a file is read.

import { isRecord } from "#common/json.ts"
import { isSecure } from "#common/loopback.ts"

export interface StoredText {
  content: string
  version: number
}

type FileRecord =
  | ({ kind: "text"; id: string } & StoredText)
  | { kind: "asset"; id: string; url: string; image: boolean; version: number }

const IMAGE = /^image\/(png|jpeg|webp|gif)$/i

/** Nothing for a folder, and for whatever is neither a text nor an asset. */
export function latexFile(entry: unknown): FileRecord | undefined {
  if (!isRecord(entry) || entry["is_directory"]) return undefined
  const { content, storage_url: address, mime_type: type } = entry
  const id = typeof entry["id"] === "string" ? entry["id"] : ""
  const version = versionIn(entry)
  if (!address) return typeof content === "string" && version ? { kind: "text", id, content, version } : undefined
  const url = typeof address === "string" ? URL.parse(address) : null
  if (!url || !isSafe(url)) return undefined
  return { kind: "asset", id, url: url.href, image: typeof type === "string" && IMAGE.test(type), version }
}

/** 0 unless the answer holds a usable version. */
export function versionIn(answer: unknown) {
  const version = isRecord(answer) ? answer["version"] : undefined
  return typeof version === "number" && Number.isSafeInteger(version) && version > 0 ? version : 0
}

const isSafe = (url: URL) => !url.username && !url.password && isSecure(url)
