// Finds the line that cites or refers to something that isn't there. TeX's log names the line, but not the file.

import { isDocument } from "#common/latex/path.ts"
import { withoutComment } from "#common/latex/source-encoding.ts"
import { escapePattern } from "#common/text/escape-pattern.ts"

/** Returns the line that TeX reports, and the documents, beginning with those that it had opened last before. */
export function placeInLog(log: string, key: string, paths: readonly string[]) {
  const warning = new RegExp(`Warning: (?:Reference|Citation) [\`']${escapePattern(key)}' .*undefined.*`).exec(log)
  const openedBefore = log.slice(0, warning?.index)
  const documents = paths
    .filter(isDocument)
    .map((path) => ({ path, openedAt: openedBefore.lastIndexOf(path) }))
    .toSorted((one, other) => other.openedAt - one.openedAt)
  const line = Number(/input line (\d+)/.exec(warning?.[0] ?? "")?.[1] ?? 1)
  return { line, documents: documents.map(({ path }) => path) }
}

/** Returns the line with the key that is next to the reported one, since the text may have changed since the compile. */
export function findReference(text: string, key: string, reportedLine: number) {
  // The key may stand in a list, whose command can be on an earlier line.
  const inList = new RegExp(String.raw`(?:^|[{,])\s*${escapePattern(key)}\s*(?:[,}]|$)`)
  const lines = text
    .split("\n")
    .map(withoutComment)
    .flatMap((line, index) => (inList.test(line) ? index + 1 : []))
  const distance = (line: number) => Math.abs(line - reportedLine)
  return lines.toSorted((one, other) => distance(one) - distance(other))[0]
}
