import { compareNames } from "#common/name-order.ts"
import type { DiffRecord } from "#renderer/review/diff/record.ts"

/** Sorts paths as the tree does, so that the next file is in the next row: folders before files, each by name. */
export function inTreeOrder(paths: readonly string[]) {
  const split = paths.map((path) => ({ path, segments: normalizePath(path).split("/") }))
  return split.sort((a, b) => compareSegments(a.segments, b.segments)).map(({ path }) => path)
}

/** Returns the paths that contain every word of the filter. */
export function filterFiles(paths: readonly string[], filter: string) {
  const words = fold(filter).split(/\s+/).filter(Boolean)
  return words.length === 0 ? paths : paths.filter((path) => words.every((word) => fold(path).includes(word)))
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
  let at = 0
  while (at < a.length - 1 && at < b.length - 1 && a[at] === b[at]) at++
  return Number(at === a.length - 1) - Number(at === b.length - 1) || compareNames(a[at]!, b[at]!)
}

/** Makes full-width letters and digits, which an input method may type, match the normal ones. */
const fold = (text: string) => text.normalize("NFKC").toLowerCase()
