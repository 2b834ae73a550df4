const FILE_PROTOCOL = "file://"
/**
 * Requires a separator after the colon, because a file may be called "Q:A.md": macOS stores a slash in a name as a
 * colon.
 */
const DRIVE = /^[a-z]:(?=[/\\]|$)/i
const ESCAPES: Readonly<Record<string, string>> = { n: "\n", r: "\r", t: "\t", b: "\b", f: "\f", v: "\v" }

export type PathHelpers = ReturnType<typeof createPathHelpers>

/**
 * Converts any reference to a file (relative, absolute, a file URL, quoted by Git) into a path relative to the project.
 * It has "/" between its folders on every system, so that a file always has the same path.
 */
export function createPathHelpers(directory: () => string) {
  function normalize(input: string) {
    const path = toProjectPath(directory(), unquoteGitPath(fromFileURL(input)))
    return isWindowsPath(directory()) ? withSlashes(path) : path
  }

  return {
    normalize,
    normalizeDir: (input: string) => normalize(input).replace(/\/+$/, ""),
    tab: (input: string) => FILE_PROTOCOL + encodeFilePath(normalize(input)),
    pathFromTab: (tab: string) => (isFileTab(tab) ? normalize(tab) : undefined)
  }
}

export const isFileTab = (tab: string) => tab.startsWith(FILE_PROTOCOL)

const stripQueryAndHash = (text: string) => text.replace(/[?#].*$/s, "")

/** Encodes a file path as the path of a URL. */
export function encodeFilePath(path: string) {
  const rootedPath = withSlashes(DRIVE.test(path) ? `/${path}` : path).toWellFormed()
  const encode = (segment: string, index: number) =>
    index === 1 && /^[a-z]:$/i.test(segment) ? segment : encodeURIComponent(segment)
  return rootedPath.split("/").map(encode).join("/")
}

/** Git quotes paths that aren't plain ASCII, and writes their bytes as octal escapes. */
function unquoteGitPath(text: string) {
  if (text.length < 2 || !text.startsWith('"') || !text.endsWith('"')) return text
  const encoder = new TextEncoder()
  const bytes = [...text.slice(1, -1).matchAll(/\\([0-7]{1,3})|\\(.)|./gsu)].flatMap(([plain, octal, escaped]) => {
    if (octal) return [Number.parseInt(octal, 8) % 256]
    return [...encoder.encode(escaped ? (ESCAPES[escaped] ?? escaped) : plain)]
  })
  return new TextDecoder().decode(Uint8Array.from(bytes))
}

/** Decodes "#", "?" and "%" only in URLs. In a plain path they belong to the file name. */
function fromFileURL(input: string) {
  if (!isFileTab(input)) return input
  const path = decodeFilePath(stripQueryAndHash(input.slice(FILE_PROTOCOL.length)))
  return path.replace(/^\/(?=[a-z]:(\/|$))/i, "")
}

export function decodeFilePath(path: string) {
  try {
    return decodeURIComponent(path)
  } catch {
    // The URL contains an unescaped "%", written by the user or a model.
    return path
  }
}

function toProjectPath(directory: string, path: string) {
  const toComparable = (text: string) =>
    isWindowsPath(directory) ? withSlashes(text).toLowerCase() : withSlashes(text)
  const root = toComparable(directory)
  const candidate = toComparable(path)
  const isInside = root !== "" && (candidate === root || candidate.startsWith(root.endsWith("/") ? root : `${root}/`))
  return (isInside ? path.slice(directory.length).replace(/^[/\\]/, "") : path).replace(/^\.[/\\]/, "")
}

const isWindowsPath = (path: string) => DRIVE.test(path) || path.startsWith("\\\\")

const withSlashes = (path: string) => path.replaceAll("\\", "/")
