/*
 * Checks how selected lines of a diff are turned into line numbers of the present file and a short
 * preview. Each letter stands for a line, so a case can be read as two words, and the patch
 * between them is built by the diff library.
 */
import { createTwoFilesPatch } from "diff"
import { expect, test } from "vitest"
import { quoteDiff, quoteLines } from "#renderer/content/comment/quote.ts"
import { fileDiffFromPatch, fileDiffWithin } from "#renderer/content/diff/patch.ts"
import type { SelectedLineRange } from "#renderer/state/file/selection.ts"

/** Puts each letter on a line of its own. */
const text = (letters: string) => letters.replaceAll(/./g, "$&\n")
const old = (start: number, end = start): SelectedLineRange => ({ start, end, side: "deletions" })
const before = "abcdefghijklmnopqrst"

test.for<[string, string, SelectedLineRange, [number, number] | undefined, string]>([
  ["a removed line below an insertion", "XYZabdefghijklmnopqrst", old(3), [6, 6], "c"],
  ["an unchanged line between two changes", "XYabcdefghijklmnopqrsZ", old(10), [12, 12], "j"],
  ["three lines replaced by two", "abXYfghijklmnopqrst", old(5, 3), [4, 3], "c\nd"],
  ["the removed end of the file", "abcdefghijklmnopqr", old(19, 20), [18, 18], "s\nt"],
  ["from a removed line to a new one", "ZZabXYefghijklmnopqrst", { ...old(3, 6), endSide: "additions" }, [5, 6], "c"],
  ["new lines", "abcdefghijklmnXYopqrst", { start: 15, end: 16, side: "additions" }, [15, 16], "X\nY"],
  ["a file without lines", "", old(2), undefined, "b"]
])("the prompt gets the present line numbers of %s", ([, after, range, lines, preview]) => {
  const patch = createTwoFilesPatch("a.md", "a.md", text(before), text(after), "", "", { context: 3 })
  const selection = lines && { start: lines[0], end: lines[1] }
  expect(quoteDiff(fileDiffWithin("a.md", patch, text(after))!, range)).toMatchObject({ selection, preview })
  // A partial diff knows only the lines in its hunks, yet must give the same numbers.
  expect(quoteDiff(fileDiffFromPatch("a.md", patch, { partial: true }), range).selection).toEqual(selection)
})

test("a preview contains the first lines of a range, and never half a character", () => {
  expect(quoteLines(["一", "二", "三", "四"], { start: 4, end: 2 }).preview).toBe("二\n三")
  // Each "𠮷" takes two UTF-16 units but counts once, so 1 + 239 makes the limit of 240 characters.
  expect(quoteLines([`一${"𠮷".repeat(300)}`], { start: 1, end: 1 }).preview).toBe(`一${"𠮷".repeat(239)}`)
})
