// A file that several programs have written may end some lines with CR LF and others with LF. Each keeps its own.

import { Result, TextDiff } from "effect"
import type { TextFile } from "#server/tool/file/text.ts"

/** Changes a file as if all of its lines ended with LF. `plain` makes a quotation fit for that text. */
export function changeText<E>(
  file: TextFile,
  change: (text: string, plain: (quoted: string) => string) => Result.Result<string, E>
): Result.Result<TextFile, E> {
  const isMixed = file.text.includes("\r\n")
  const plain = (text: string) => (isMixed || file.format.lineEnding === "\r\n" ? text.replaceAll("\r\n", "\n") : text)
  return Result.map(change(plain(file.text), plain), (text) => ({
    ...file,
    text: isMixed ? withEndsOf(file.text, text) : text
  }))
}

/** A changed line ends as the one that it replaces did, and an added one as the line before it. */
function withEndsOf(before: string, after: string) {
  const ends = before.match(/\r?\n/g) ?? []
  const pieces: string[] = []
  let next = 0
  // The old lines from `removed` up to `next` are those that the present run stands for.
  let removed = 0
  for (const { _tag, items } of TextDiff.diff(before.split(/\r?\n/), after.split("\n"), { maxEdits: 2000 })) {
    if (_tag !== "Insert") [removed, next] = [next, next + items.length]
    if (_tag === "Delete") continue
    for (const [index, line] of items.entries()) {
      pieces.push(line, ends[Math.max(Math.min(removed + index, next - 1, ends.length - 1), 0)]!)
    }
    removed = next
  }
  return pieces.slice(0, -1).join("")
}
