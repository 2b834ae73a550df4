import { posix } from "node:path"

/** Where TeX ran: the project's root as TeX saw it, and the working directory below it. */
export interface Origin {
  root: string
  directory: string
}

/** The project's path for a name in a log or in SyncTeX's records. Nothing for a file outside the project. */
export function projectPath(name: string, { root, directory }: Origin) {
  const [path, prefix] = [slashed(name).replaceAll('"', ""), `${slashed(root)}/`]
  const isAbsolute = /^(\/|[a-z]:\/)/i.test(path)
  const full = posix.normalize(isAbsolute ? path : `${prefix}${directory}/${path}`)
  // Windows programs do not agree on the case of a drive's letter.
  return full.toLowerCase().startsWith(prefix.toLowerCase()) ? full.slice(prefix.length).normalize("NFC") : undefined
}

const slashed = (path: string) => path.replaceAll("\\", "/")
