/*
 * Pins down which inexact quotations `replace` still accepts, what it keeps of the file's own
 * text, and when it refuses. The cases are small files held in strings, grouped by the kind of
 * difference, and `check` turns each into a test. A last test bounds the processor time for
 * searches in large files.
 */
import { assert, describe, it } from "@effect/vitest"
import { Result } from "effect"
import { replace } from "#server/tool/edit/replace.ts"

const notFound = /^Could not find oldString in the file\./
const ambiguous = /^Found multiple matches for oldString\./
/**
 * `lines` becomes part of the pattern, so special characters in it act as such: the dot in "0.031"
 * matches any character. The closing `$` makes sure that the message lists no further lines.
 */
const misquoted = (lines: string) => new RegExp(`^Refusing .* oldString misquotes .* The file has:\n${lines}$`)
const tooLarge = /^Refusing replacement because the matched span is much larger/

/** `outcome` is the file after the edit, or a pattern for the error. */
type Case = readonly [name: string, file: string, old: string, new_: string, outcome: string | RegExp]

function check(cases: readonly Case[], options?: { readonly all?: boolean }) {
  for (const [name, file, old, new_, outcome] of cases) {
    it(name, () => {
      // Success and failure both become a string, so an edit that is wrongly accepted or refused
      // shows up as a mismatch with the file or message in the report.
      const result = Result.match(replace(file, old, new_, options), {
        onSuccess: (text) => text,
        onFailure: ({ message }) => message
      })
      if (typeof outcome === "string") assert.strictEqual(result, outcome)
      else assert.match(result, outcome)
    })
  }
}

// `$&` and `$$` have a meaning in the replacement string of `String.replace`, which would turn the
// second case into "price and $". In "aaa", the text "aa" stands at 0 and at 1, which counts as
// two matches.
describe("an edit", () => {
  check([
    ["replaces a text that occurs once", "一\n二\n三\n", "二", "贰", "一\n贰\n三\n"],
    ["inserts the new text literally", "price\n", "price", "$& and $$", "$& and $$\n"],
    ["is refused if the new text equals the old one", "a", "b", "b", /^No changes to apply/],
    ["is refused without a text to replace", "a", "", "b", /^oldString cannot be empty/],
    ["is refused if the text occurs twice", "x\nx\n", "x", "y", ambiguous],
    ["is refused if the occurrences overlap", "aaa", "aa", "b", ambiguous],
    ["doesn't choose a loose match if there are two exact ones", "x\nx\n   x\n", "x", "y", ambiguous],
    ["is refused if the text doesn't occur", "a\nb\n", "c", "d", notFound],
    ["matches a text of white space only exactly", "a b\n", "\t", "x", notFound]
  ])
})

// In the second case, the first place is indented by two more blanks than the quotation in both
// lines. The second place differs by none and by four, so only the first fits. The new text goes
// in with the indentation it was given.
describe("the indentation of an edit", () => {
  check([
    [
      "may differ by the same amount in all lines",
      "if a:\n    b = 1\n",
      "if a:\n  b = 1",
      "if a:\n    b = 2",
      "if a:\n    b = 2\n"
    ],
    ["decides between two places", "  if a:\n    b\nif a:\n      b\n", "if a:\n  b", "x", "x\nif a:\n      b\n"],
    ["is refused if it fits two places", "\tx = 1\n\ty\n  x = 1\n  y\n", " x = 1\n y", "z", ambiguous],
    ["does not add a line at the end", "  a\n  b\nc\n", "a\nb\n", "  a\n  B\n", "  a\n  B\nc\n"],
    ["is ignored without changing mixed line endings", "a\n  b\r\nc\r\nd\n", "b\nc", "x", "a\nx\r\nd\n"]
  ])
})

// A blank may stand for a single line break and the reverse, but not for an empty line, nor for no
// gap at all. In the last case, the blanks around the quotation are dropped from the new text too,
// so "begin X end" keeps single blanks.
describe("white space of an edit", () => {
  check([
    ["may differ between words", "see foo bar here\n", "foo  bar", "baz", "see baz here\n"],
    ["may differ between the words of whole lines", "a  b\nc   d\n", "a b\nc d", "x", "x\n"],
    ["may contain a line break that the file doesn't have", "see foo bar here\n", "foo\nbar", "baz", "see baz here\n"],
    ["does not join paragraphs", "a\n\nb\n", "a b", "x", notFound],
    ["does not join words", "ab\n", "a b", "x", notFound],
    ["may surround the text", "begin foo\nbar end\n", "  foo\nbar  ", "  X  ", "begin X end\n"]
  ])
})

// Only the old text is unescaped. Doing the same to the new one would turn the start of `\times`
// into a tab. An exact match comes first, so `\nu` in the file isn't read as a line break and "u".
describe("escapes of an edit", () => {
  check([
    ["are removed from the old text only", "a\nb\n", "a\\nb", "a \\times b", "a \\times b\n"],
    ["may be missing from the old text", "x\ncosts \\$5\n", "costs $5", "costs \\$6", "x\ncosts \\$6\n"],
    ["may join three lines into one", "a\nb\nc\n", "a\\nb\\nc", "x", "x\n"],
    ["may not join four lines into one", "a\nb\nc\nd\n", "a\\nb\\nc\\nd", "x", tooLarge],
    ["are kept if the file contains them", "\\nu + \\tau\n", "\\nu", "\\mu", "\\mu + \\tau\n"]
  ])
})

// Runs of marks count as one sign, so "……" matches "..." despite the different length. New words
// get the file's kind of quotation marks, as “水体” does. A decimal point is part of its number, so
// 3.14 and 314 are different words.
describe("typographic marks", () => {
  check([
    ["may be plain in the edit", "称“绿地”为公园。\n", '称"绿地"为', '称"湿地"为', "称“湿地”为公园。\n"],
    ["may be other ones", "他說「好」。\n", "他說“好”。", "他說“不好”。", "他說「不好」。\n"],
    ["stay paired around new words", "有“绿地”和路\n", '有"绿地"和', '有"绿地"、"水体"和', "有“绿地”、“水体”和路\n"],
    ["may have another length", "甲——乙……（丙）\n", "甲--乙...(丙)", "甲--丁...(丙)", "甲——丁……（丙）\n"],
    ["may be removed", "称“绿地”为公园，好\n", '称"绿地"为公园,', "称绿地为公园,", "称绿地为公园，好\n"],
    ["decide between two places", "“a”\n'a'\n", "'a'", "b", "“a”\nb\n"],
    ["may fit two places", "“a”\n「a」\n", '"a"', "b", ambiguous],
    ["don't hide another indentation", "  x = “a”\n  y\n", 'x = "a"\ny', '  x = "b"\n  y', "  x = “b”\n  y\n"],
    ["don't make numbers equal", "共3.14米“宽”\n", '共314米"宽"', "x", notFound]
  ])
})

describe("typographic blanks", () => {
  check([
    ["may be plain in the edit", "图\u00a01 显示\n", "图 1 显示", "图 1 表明", "图\u00a01 表明\n"],
    ["may be missing", "　　甲。\n　　乙。\n", "甲。\n乙。\n", "甲。\n丙。\n", "　　甲。\n　　丙。\n"]
  ])
})

// Inner lines may differ, but a line that the edit changes must have the quoted words. Where two
// blocks compete, the closer one wins: "abcdefgYij" differs from "abcdefghij" in one character and
// "abcdefXYij" in two, so the second block gets the "C". A quotation of five lines may match a
// block of four, because a quarter of its length, rounded down, is tolerated.
describe("a block", () => {
  // The first case quotes 表二 where the file has 表一. The edit leaves that line alone, so 表一 stays.
  const method = "## 方法\n我们测量了三十个样本的温度。\n结果见表一。\n## 结果\n"
  check([
    [
      "may be quoted with other marks and blanks",
      method,
      "## 方法\n我们测量了 “三十个” 样本的温度.\n结果见表二。\n## 结果",
      "## 方法\n我们测量了 “四十个” 样本的温度.\n结果见表二。\n## 结果",
      "## 方法\n我们测量了四十个样本的温度。\n结果见表一。\n## 结果\n"
    ],
    [
      "is refused if a line to change is misquoted",
      "一、方法\n共120名被试，p = 0.031。\n结果见表一。\n",
      "一、方法\n共210名被试，p = 0.013。\n结果见表一。",
      "一、方法\n共210名学生，p = 0.013。\n结果见表一。",
      misquoted("共120名被试，p = 0.031。")
    ],
    [
      "keeps changes in lines that the edit doesn't touch",
      "A\nThe value is 3.15 metres.\nThe error is small.\nB\n",
      "A\nThe value is 3.14 metres.\nThe error is small.\nB",
      "A\nThe value is 3.14 metres.\nThe error is tiny.\nB",
      "A\nThe value is 3.15 metres.\nThe error is tiny.\nB\n"
    ],
    [
      "may contain a completely different line that the edit doesn't touch",
      "A\nsomething new\nsame\nB\n",
      "A\nold words\nsame\nB",
      "A\nold words\nchanged\nB",
      "A\nsomething new\nchanged\nB\n"
    ],
    [
      "is refused if the edit would remove a line that was not quoted",
      "A\nsomething new\nsame\nB\n",
      "A\nold words\nsame\nB",
      "C",
      misquoted("A\nsomething new\nsame\nB")
    ],
    [
      "is chosen by its similarity",
      "A\nabcdefXYij\nB\nA\nabcdefgYij\nB",
      "A\nabcdefghij\nB",
      "A\nabcdefghij\nB\nC",
      "A\nabcdefXYij\nB\nA\nabcdefgYij\nB\nC"
    ],
    [
      "may be quoted with an additional line",
      "A\none\ntwo\nB\n",
      "A\none\ntwo\n3\nB",
      "A\n1\ntwo\n3\nB",
      "A\n1\ntwo\nB\n"
    ],
    ["may be quoted without an empty line", "A\none\ntwo\n\nB\n", "A\none\ntwo\nB", "C", "C\n"],
    ["keeps a line that the quotation omits", "A\none\nkeep\nB\n", "A\none\nB", "A\n1\nB", "A\n1\nkeep\nB\n"],
    ["is not extended by a line at the end", "A\nkeep\nB\n", "A\nB\n", "C\n", notFound],
    [
      "is not extended by a line in the middle",
      "A\nb = 1\nkeep\nB\n",
      "A\nb = 2\nB",
      "C",
      misquoted("A\nb = 1\nkeep\nB")
    ],
    ["is refused if two are equally similar", "A\nxxxx1\nB\nA\nxxxx2\nB\n", "A\nxxxx3\nB", "C", ambiguous],
    ["is refused if only the first and last lines match", "A\nsomething\nB\n", "A\nquite other\nB", "C", notFound],
    ["is refused if its first and last lines are empty", "\nabcdefgh1\n\n", "\nabcdefgh2\n\n", "x", notFound]
  ])
})

// After a replacement, the search goes on behind the replaced text: "aaa" becomes "b" plus the
// remaining "a".
describe("an edit with replaceAll", () => {
  check(
    [
      ["replaces every occurrence", "a b a\na", "a", "$$", "$$ b $$\n$$"],
      ["skips overlapping occurrences", "aaa", "aa", "b", "ba"],
      ["includes lines with a different indentation", "  x\n  y\nx\ny\n", "x\ny\n", "z\n", "  x\n  y\nz\n"]
    ],
    { all: true }
  )
})

/** The limit leaves room for a busy machine. Without the bounds, this takes minutes. */
it("searches large files in bounded time", () => {
  // The file uses seeds 0 to 999, while the edit's 7777 gives 7777 % 5000 = 2777, a character that
  // none of its paragraphs has.
  const paragraph = (seed: number) => String.fromCodePoint(0x4e00 + (seed % 5000)).repeat(3000) + seed
  // Each file strains the search differently: many equal lines, 12,500 blocks with the same first
  // and last line, long lines to compare, and a single line of about three million characters.
  const files: Record<string, string> = {
    lines: "  const value = compute(1)\n".repeat(50_000),
    blocks: "{\n  some words in a line\n  some more of them\n}\n".repeat(12_500),
    paragraphs: Array.from({ length: 1000 }, (_, index) => `\\begin{quote}\n${paragraph(index)}\n\\end{quote}`).join(
      "\n"
    ),
    minified: "function(a,b){return a+b};".repeat(120_000)
  }
  const edits = [
    "{\n  other words\n  and other ones\n}",
    `\\begin{quote}\n${paragraph(7777)}x\n\\end{quote}`,
    "return  a+c"
  ]
  const start = process.cpuUsage()
  // All twelve searches must fail, so none of them can end early with a match.
  for (const file of Object.values(files))
    for (const old of edits) assert.isTrue(Result.isFailure(replace(file, old, "")))
  // `cpuUsage` counts microseconds, so the limit is 20 seconds of processor time for all searches
  // together. Time spent waiting for other processes isn't included.
  assert.isBelow(process.cpuUsage(start).user / 1000, 20_000)
})
