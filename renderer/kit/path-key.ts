/**
 * Normalises a path, for comparisons and as a key: forward slashes, no double or trailing ones, and an upper-case drive
 * letter. A root keeps its slash, and a network path both of its leading ones. All other letters keep their case,
 * because most file systems are case-sensitive.
 */
export function pathKey(path: string) {
  const forwardPath = path.replaceAll("\\", "/").replace(/^[a-z](?=:(\/|$))/, (drive) => drive.toUpperCase())
  const root = /^(\/\/(?=[^/])|\/|[A-Z]:(?=\/|$))/.exec(forwardPath)?.[0] ?? ""
  const names = forwardPath.slice(root.length).split("/").filter(Boolean)
  return (root.endsWith(":") ? `${root}/` : root) + names.join("/")
}

export const samePath = (a: string, b: string) => pathKey(a) === pathKey(b)
