import { assert, describe, it } from "@effect/vitest"
import { Result } from "effect"
import { replace } from "#server/tool/edit/replace.ts"

const notFound = /^Could not find oldString in the file\./
const ambiguous = /^Found multiple matches for oldString\./
const tooLarge = /^Refusing replacement because the matched span is much larger/

/** Name, file, old text, new text, and the file after it or the refusal. */
type Case = readonly [name: string, file: string, old: string, new_: string, outcome: string | RegExp]

function check(cases: readonly Case[], options?: { readonly all?: boolean; readonly wordForWord?: boolean }) {
  for (const [name, file, old, new_, outcome] of cases) {
    it(name, () => {
      const result = Result.match(replace(file, old, new_, options), {
        onSuccess: (text) => text,
        onFailure: ({ message }) => message
      })
      if (typeof outcome === "string") assert.strictEqual(result, outcome)
      else assert.match(result, outcome)
    })
  }
}

describe("an edit", () => {
  check([
    ["replaces the text that is there once", "一\n二\n三\n", "二", "贰", "一\n贰\n三\n"],
    ["takes the new text literally", "price\n", "price", "$& and $$", "$& and $$\n"],
    ["needs a difference", "a", "b", "b", /^No changes to apply/],
    ["needs a text to replace", "a", "", "b", /^oldString cannot be empty/],
    ["refuses a text that is there twice", "x\nx\n", "x", "y", ambiguous],
    ["refuses a text that overlaps itself", "aaa", "aa", "b", ambiguous],
    ["takes no third place when the text is there twice", "x\nx\n   x\n", "x", "y", ambiguous],
    ["refuses what is not there", "a\nb\n", "c", "d", notFound],
    ["finds no blank text in the blanks of others", "a b\n", "\t", "x", notFound]
  ])
})

describe("the indentation of an edit", () => {
  check([
    ["may be another one", "if a:\n    b = 1\n", "if a:\n  b = 1", "if a:\n    b = 2", "if a:\n    b = 2\n"],
    ["tells two places apart", "  if a:\n    b\nif a:\n      b\n", "if a:\n  b", "x", "x\nif a:\n      b\n"],
    ["may leave two places", "\tx = 1\n\ty\n  x = 1\n  y\n", " x = 1\n y", "z", ambiguous],
    ["does not add a line at the end", "  a\n  b\nc\n", "a\nb\n", "  a\n  B\n", "  a\n  B\nc\n"],
    ["leaves mixed line endings alone", "a\n  b\r\nc\r\nd\n", "b\nc", "x", "a\nx\r\nd\n"]
  ])
})

describe("white space of an edit", () => {
  check([
    ["may differ between words", "see foo bar here\n", "foo  bar", "baz", "see baz here\n"],
    ["may differ between the words of whole lines", "a  b\nc   d\n", "a b\nc d", "x", "x\n"],
    ["may break a line that the file has whole", "see foo bar here\n", "foo\nbar", "baz", "see baz here\n"],
    ["does not join paragraphs", "a\n\nb\n", "a b", "x", notFound],
    ["does not join words", "ab\n", "a b", "x", notFound],
    ["may pad the text", "begin foo\nbar end\n", "  foo\nbar  ", "  X  ", "begin X end\n"]
  ])
})

describe("escapes of an edit", () => {
  check([
    ["are undone in the old text only", "a\nb\n", "a\\nb", "a \\times b", "a \\times b\n"],
    ["may be missing", "x\ncosts \\$5\n", "costs $5", "costs \\$6", "x\ncosts \\$6\n"],
    ["may stand for three lines", "a\nb\nc\n", "a\\nb\\nc", "x", "x\n"],
    ["may not stand for four", "a\nb\nc\nd\n", "a\\nb\\nc\\nd", "x", tooLarge],
    ["stay when the file has them", "\\nu + \\tau\n", "\\nu", "\\mu", "\\mu + \\tau\n"]
  ])
})

describe("a block", () => {
  const method = "## 方法\n我们测量了三十个样本的温度。\n结果见表一。\n## 结果\n"
  check([
    [
      "may be quoted with a slip",
      method,
      "## 方法\n我们测量三十个样本的温度。\n结果见表一。\n## 结果",
      "## 方法\n我们测量了四十个样本的温度。\n结果见表一。\n## 结果",
      "## 方法\n我们测量了四十个样本的温度。\n结果见表一。\n## 结果\n"
    ],
    [
      "keeps what changed since in a line that the edit leaves alone",
      "A\nThe value is 3.15 metres.\nThe error is small.\nB\n",
      "A\nThe value is 3.14 metres.\nThe error is small.\nB",
      "A\nThe value is 3.14 metres.\nThe error is tiny.\nB",
      "A\nThe value is 3.15 metres.\nThe error is tiny.\nB\n"
    ],
    [
      "may hold a line that is quite another when the edit leaves it alone",
      "A\nsomething new\nsame\nB\n",
      "A\nold words\nsame\nB",
      "A\nold words\nchanged\nB",
      "A\nsomething new\nchanged\nB\n"
    ],
    [
      "does not lose a line that was never quoted",
      "A\nsomething new\nsame\nB\n",
      "A\nold words\nsame\nB",
      "C",
      notFound
    ],
    ["is the best of several", "A\nabcdefXYij\nB\nA\nabcdefgYij\nB", "A\nabcdefghij\nB", "C", "A\nabcdefXYij\nB\nC"],
    ["may be quoted with a line too many", "A\none\ntwo\nB\n", "A\none\ntwo\nthree\nB", "C", "C\n"],
    ["may be quoted without an empty line", "A\none\ntwo\n\nB\n", "A\none\ntwo\nB", "C", "C\n"],
    ["keeps a line that the quotation skips", "A\none\nkeep\nB\n", "A\none\nB", "A\n1\nB", "A\n1\nkeep\nB\n"],
    ["does not grow beyond what was quoted", "A\nkeep\nB\n", "A\nB\n", "C\n", notFound],
    ["does not grow by a line in its middle", "A\nb = 1\nkeep\nB\n", "A\nb = 2\nB", "C", notFound],
    ["is refused when two are as good", "A\nxxxx1\nB\nA\nxxxx2\nB\n", "A\nxxxx3\nB", "C", ambiguous],
    ["needs more in common than its ends", "A\nsomething\nB\n", "A\nquite other\nB", "C", notFound],
    ["has ends that are not blank", "\nabcdefgh1\n\n", "\nabcdefgh2\n\n", "x", notFound]
  ])
})

describe("an edit of all places", () => {
  check(
    [
      ["replaces each", "a b a\na", "a", "$$", "$$ b $$\n$$"],
      ["replaces no text twice", "aaa", "aa", "b", "ba"],
      ["reaches lines that are indented", "  x\n  y\nx\ny\n", "x\ny\n", "z\n", "  x\n  y\nz\n"]
    ],
    { all: true }
  )
})

describe("an edit that must be word for word", () => {
  check(
    [
      ["allows for white space", "a  b\n", "a b", "c", "c\n"],
      ["takes no similar block", "A\nvalue 1\nB\n", "A\nvalue 2\nB", "C", notFound]
    ],
    { wordForWord: true }
  )
})

/** Slack for a busy machine is fine here: what is not bounded takes minutes. */
it("finds nothing in large files without a stall", () => {
  const paragraph = (seed: number) => String.fromCodePoint(0x4e00 + (seed % 5000)).repeat(3000) + seed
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
  for (const file of Object.values(files))
    for (const old of edits) assert.isTrue(Result.isFailure(replace(file, old, "")))
  assert.isBelow(process.cpuUsage(start).user / 1000, 20_000)
})
