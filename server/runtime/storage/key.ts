// Converts keys of documents to paths.

import { join } from "node:path"

export type Key = readonly string[]

export function fileOf(root: string, key: Key) {
  if (key.length === 0) throw new Error("Invalid storage key: it is empty")
  return `${folderOf(root, key)}.json`
}

/** Throws for names such as "..", because keys contain ids from clients and old files. */
export function folderOf(root: string, key: Key) {
  const wrong = key.find((segment) => ["", ".", ".."].includes(segment) || /[/\\]/.test(segment))
  if (wrong !== undefined) throw new Error(`Invalid storage key segment: ${JSON.stringify(wrong)}`)
  return join(root, ...key)
}
