/**
 * One spelling for each path, to compare and to key by: forward slashes, none doubled or last, the drive letter in
 * upper case. A root keeps its slash and a network path its two. Other case stays, since most file systems mind it.
 */
export function pathKey(path: string) {
  const slashed = path.replaceAll("\\", "/").replace(/^[a-z](?=:(\/|$))/, (drive) => drive.toUpperCase())
  const root = /^(\/\/(?=[^/])|\/|[A-Z]:(?=\/|$))/.exec(slashed)?.[0] ?? ""
  const names = slashed.slice(root.length).split("/").filter(Boolean)
  return (root.endsWith(":") ? `${root}/` : root) + names.join("/")
}

export const samePath = (a: string, b: string) => pathKey(a) === pathKey(b)
