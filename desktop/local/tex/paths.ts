import { posix } from "node:path"

/** Where TeX ran: the project's root folder as TeX saw it, and the working directory relative to it. */
export interface Origin {
  root: string
  directory: string
}

/**
 * Converts a file name from a log or a SyncTeX file to a project path. Returns undefined for files outside the project.
 */
export function projectPath(name: string, { root, directory }: Origin) {
  const path = withSlashes(name).replaceAll('"', "")
  const prefix = `${withSlashes(root)}/`
  const isAbsolute = /^(\/|[a-z]:\/)/i.test(path)
  const full = posix.normalize(isAbsolute ? path : `${prefix}${directory}/${path}`)
  // On Windows, some programs write the drive letter in upper case, others in lower case.
  return full.toLowerCase().startsWith(prefix.toLowerCase()) ? full.slice(prefix.length).normalize("NFC") : undefined
}

const withSlashes = (path: string) => path.replaceAll("\\", "/")
