// Which paths may enter a LaTeX project.

const MAX_PATH_LENGTH = 500
/** What some file system refuses, so that every project can be exported anywhere. */
const FORBIDDEN = /[\p{Cc}<>:"|?*]/u
const JUNK = /^(\.ds_store|thumbs\.db|desktop\.ini|__macosx|\.git)$|^(\._|~\$)/i

/** The path in normal form: relative, with "/", composed. Nothing when it is unusable. */
export function latexTransferPath(raw: unknown) {
  if (typeof raw !== "string" || !raw.isWellFormed()) return undefined
  const path = raw.replaceAll("\\", "/").normalize("NFC")
  const isUsable = path.length <= MAX_PATH_LENGTH && !FORBIDDEN.test(path) && path.split("/").every(isName)
  return isUsable ? path : undefined
}

/** What systems and editors leave in a folder, and whatever lies below it. */
export const latexUploadJunk = (path: string) => path.split(/[/\\]/).some((name) => JUNK.test(name))

/** Outermost first: "a" and "a/b" for "a/b/c.tex". */
export const parentPaths = (path: string) => [...path.matchAll(/\//g)].map(({ index }) => path.slice(0, index))

const isName = (segment: string) => segment !== "" && segment !== "." && segment !== ".."

/** The folder that holds all these paths, with its "/", or empty. */
export function sharedFolder(paths: readonly string[]) {
  const [first = ""] = paths
  const folder = first.slice(0, first.indexOf("/") + 1)
  return paths.every((path) => path.startsWith(folder)) ? folder : ""
}
