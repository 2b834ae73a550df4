import { compareNames } from "#common/file-name/name-order.ts"
import type { DiffRecord } from "#renderer/content/diff/record.ts"

/** Sorts paths as the tree does, so that the next file is in the next row: folders before files, each by name. */
export function sortInTreeOrder(paths: readonly string[]) {
  const splitPaths = paths.map((path) => ({ path, segments: normalizePath(path).split("/") }))
  return splitPaths.sort((a, b) => compareSegments(a.segments, b.segments)).map(({ path }) => path)
}

/** Returns the paths that contain every word of the filter. */
export function filterFiles(paths: readonly string[], filter: string) {
  const words = foldCase(filter).split(/\s+/).filter(Boolean)
  return words.length === 0 ? paths : paths.filter((path) => words.every((word) => foldCase(path).includes(word)))
}

export type ChangeKind = "add" | "del" | "mix"

/** Returns the kind of change of each changed file, and of each folder above one. */
export function reviewDiffKinds(diffs: readonly Pick<DiffRecord, "file" | "status">[]) {
  const kinds = new Map<string, ChangeKind>()
  for (const { file, status } of diffs) {
    const path = normalizePath(file)
    const kind = status === "added" ? "add" : status === "deleted" ? "del" : "mix"
    kinds.set(path, kind)
    for (const { index } of path.matchAll(/\//g)) {
      const folder = path.slice(0, index)
      kinds.set(folder, (kinds.get(folder) ?? kind) === kind ? kind : "mix")
    }
  }
  return kinds
}

/** Separates the segments by single "/", without one at either end. */
export const normalizePath = (path: string) => path.replace(/[\\/]{2,}|\\/g, "/").replace(/^\/|\/$/g, "")

function compareSegments(a: readonly string[], b: readonly string[]) {
  let depth = 0
  while (depth < a.length - 1 && depth < b.length - 1 && a[depth] === b[depth]) depth++
  return Number(depth === a.length - 1) - Number(depth === b.length - 1) || compareNames(a[depth]!, b[depth]!)
}

/** Makes full-width letters and digits, which an input method may type, match the normal ones. */
const foldCase = (text: string) => text.normalize("NFKC").toLowerCase()
