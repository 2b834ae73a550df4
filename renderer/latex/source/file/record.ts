// Validates the service's answers about a file's content and about the trash.

import { isRecord } from "#common/json.ts"
import { isSecure } from "#common/network/loopback.ts"

export interface StoredText {
  content: string
  version: number
}

type FileRecord =
  | ({ kind: "text"; id: string } & StoredText)
  | { kind: "asset"; id: string; url: string; image: boolean; version: number }

const IMAGE = /^image\/(png|jpeg|webp|gif)$/i

/** Returns undefined for folders and malformed answers. */
export function latexFile(entry: unknown): FileRecord | undefined {
  if (!isRecord(entry) || entry["is_directory"]) return undefined
  const { content, storage_url: address, mime_type: type } = entry
  const id = typeof entry["id"] === "string" ? entry["id"] : ""
  const version = versionIn(entry)
  if (!address) return typeof content === "string" && version ? { kind: "text", id, content, version } : undefined
  const url = typeof address === "string" ? URL.parse(address) : null
  if (!url || !isSafeAddress(url)) return undefined
  return { kind: "asset", id, url: url.href, image: typeof type === "string" && IMAGE.test(type), version }
}

/** Returns 0 unless the answer has a valid version. */
export function versionIn(answer: unknown) {
  const version = isRecord(answer) ? answer["version"] : undefined
  return typeof version === "number" && Number.isSafeInteger(version) && version > 0 ? version : 0
}

const isSafeAddress = (url: URL) => !url.username && !url.password && isSecure(url)

export interface TrashRow {
  id: string
  path: string
  /** When the file is deleted permanently. Empty if it isn't. */
  expires: string
}

/** Returns undefined if the answer is malformed. */
export function latexTrash(page: unknown): TrashRow[] | undefined {
  if (!isRecord(page) || !Array.isArray(page["files"])) return undefined
  return page["files"]
    .filter(isRecord)
    .flatMap(({ id, path, purge_at }) =>
      typeof id === "string" && typeof path === "string"
        ? [{ id, path, expires: typeof purge_at === "string" ? purge_at : "" }]
        : []
    )
}
