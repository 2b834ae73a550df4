import { compareNames } from "#common/name-order.ts"
import { normalizePath } from "#renderer/review/panel/kinds.ts"

/** The order of the tree, so that the next file is the next row: folders before files, each by name. */
export function inTreeOrder(paths: readonly string[]) {
  const split = paths.map((path) => ({ path, segments: normalizePath(path).split("/") }))
  return split.sort((a, b) => compareSegments(a.segments, b.segments)).map(({ path }) => path)
}

/** The paths that hold every word of the filter. */
export function filterFiles(paths: readonly string[], filter: string) {
  const words = fold(filter).split(/\s+/).filter(Boolean)
  return words.length === 0 ? paths : paths.filter((path) => words.every((word) => fold(path).includes(word)))
}

function compareSegments(a: readonly string[], b: readonly string[]) {
  let at = 0
  while (at < a.length - 1 && at < b.length - 1 && a[at] === b[at]) at++
  return Number(at === a.length - 1) - Number(at === b.length - 1) || compareNames(a[at]!, b[at]!)
}

/** An input method may type full-width letters and digits. */
const fold = (text: string) => text.normalize("NFKC").toLowerCase()
