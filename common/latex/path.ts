// Checks the paths of files in a LaTeX project.

import { isWindowsName, windowsName } from "#common/file-name/windows-name.ts"

const MAX_PATH_LENGTH = 500
/** Characters that some file system refuses. Every project must be exportable to any system. */
const FORBIDDEN = /[\p{Cc}<>:"|?*]/u
const DOCUMENT = /\.(tex|ltx)$/i
const JUNK = /^(\.ds_store|thumbs\.db|desktop\.ini|__macosx|\.git)$|^(\._|~\$)/i

/** Returns the normalised path: relative, with "/" and composed characters. Undefined if no project can contain it. */
export function latexPath(raw: unknown) {
  if (typeof raw !== "string" || !raw.isWellFormed()) return undefined
  const path = raw.replaceAll("\\", "/").normalize("NFC")
  const isUsable = path.length <= MAX_PATH_LENGTH && !FORBIDDEN.test(path) && path.split("/").every(isName)
  return isUsable ? path : undefined
}

/** Does the same for a new file, whose name must be possible on Windows. Files of older projects may have others. */
export function latexTransferPath(raw: unknown) {
  const path = latexPath(raw)
  return path?.split("/").every(isWindowsName) ? path : undefined
}

/**
 * Replaces what a name can't have on every system, for files that come from elsewhere. Returns undefined for a path that
 * leads out of the project.
 */
export function storablePath(raw: string) {
  const names = raw.replaceAll("\\", "/").split("/")
  return latexTransferPath(names.map((name) => (isName(name) ? windowsName(name) : name)).join("/"))
}

/** Whether the path is a file or folder that systems and editors create, or lies below one. */
export const latexUploadJunk = (path: string) => path.split(/[/\\]/).some((name) => JUNK.test(name))

/** Whether the path is of a file that TeX can compile by itself, as the project's main file. */
export const isDocument = (path: string) => DOCUMENT.test(path)

/** Returns the path without the extension of a document. TeX gives this name to its output. */
export const documentStem = (path: string) => path.replace(DOCUMENT, "")

/** Returns the folders of a path, outermost first: "a" and "a/b" for "a/b/c.tex". */
export const parentPaths = (path: string) => [...path.matchAll(/\//g)].map(({ index }) => path.slice(0, index))

/** Returns a function that finds one of these paths as Windows and macOS do, which ignore letter case. */
export function createPathIndex(paths: Iterable<string>) {
  const known = new Set(paths)
  const byLowerCase = new Map([...known].map((path) => [path.toLowerCase(), path]))
  return (path: string) => (known.has(path) ? path : byLowerCase.get(path.toLowerCase()))
}

const isName = (segment: string) => segment !== "" && segment !== "." && segment !== ".."

/** Returns the top-level folder that contains all these paths, with its "/", or an empty text. */
export function sharedFolder(paths: readonly string[]) {
  const [first = ""] = paths
  const folder = first.slice(0, first.indexOf("/") + 1)
  return paths.every((path) => path.startsWith(folder)) ? folder : ""
}
