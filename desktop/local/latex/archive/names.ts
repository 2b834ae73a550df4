// Gives the files of an archive paths that can exist beside each other on every system.

import { posix } from "node:path"
import { storablePath } from "#common/latex/path.ts"
import { messageText } from "#common/native/message-text.ts"
import { shortenName } from "#desktop/cloud/shorten-name.ts"
import { HttpError } from "#desktop/local/http/error.ts"
import { MAX_NAME_BYTES } from "#desktop/local/latex/files/paths.ts"

interface Claimed {
  path: string
  isFolder: boolean
}

/**
 * Returns a function that gives each file a path of its own. Names that differ only in letter case are one folder, or
 * two files of which the second gets a number.
 */
export function createUniquePaths() {
  const claimed = new Map<string, Claimed>()

  function claim(folder: string, name: string, isFolder: boolean) {
    const { name: stem, ext } = posix.parse(name)
    for (let number = 1; ; number++) {
      const ending = number === 1 ? ext : `-${number}${ext}`
      const path = posix.join(folder, shortenName(stem, MAX_NAME_BYTES - Buffer.byteLength(ending)) + ending)
      const existing = claimed.get(path.toLowerCase())
      if (existing?.isFolder && isFolder) return existing.path
      if (existing) continue
      claimed.set(path.toLowerCase(), { path, isFolder })
      return path
    }
  }

  return (raw: string, isFolder: boolean) => {
    const path = storablePath(raw)
    if (!path) throw new HttpError("invalid", messageText("local.badPath", { path: raw }))
    const names = path.split("/")
    return names.reduce((folder, name, index) => claim(folder, name, isFolder || index < names.length - 1), "")
  }
}
