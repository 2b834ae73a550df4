import { assert, describe, it } from "@effect/vitest"
import { Result } from "effect"
import { deriveNewContentsFromChunks, generateUnifiedDiff } from "#server/tool/patch/apply.ts"
import { maybeParseApplyPatch } from "#server/tool/patch/invocation.ts"
import { parsePatch } from "#server/tool/patch/parser.ts"

const wrap = (...lines: readonly string[]) => ["*** Begin Patch", ...lines, "*** End Patch"].join("\n")

const outcomeOf = <A>(result: Result.Result<A, Error>) =>
  Result.match(result, { onSuccess: (value): A | string => value, onFailure: ({ message }) => message })

describe("a patch", () => {
  const add = (path: string, contents: string) => ({ type: "add", path, contents })
  const cases: Readonly<Record<string, readonly [patch: string, outcome: unknown]>> = {
    "consists of sections": [
      wrap("*** Add File: a b.md", "+one", "+二", "", "*** Delete File:c.md"),
      [add("a b.md", "one\n二"), { type: "delete", path: "c.md" }]
    ],
    "can end a new file with a line feed": [wrap("*** Add File: a", "+one", "+"), [add("a", "one\n")]],
    "may be wrapped in a heredoc and have Windows line endings": [
      `apply_patch <<'EOF'\n${wrap("*** Add File: a", "+one")}\nEOF\n`.replaceAll("\n", "\r\n"),
      [add("a", "one")]
    ],
    "may contain remarks between the sections": [
      wrap("First the old one:", "*** Delete File: a", "That is all."),
      [{ type: "delete", path: "a" }]
    ],
    "is refused without an end marker": [
      "*** Begin Patch\n*** Delete File: a",
      "Invalid patch format: missing Begin/End markers"
    ],
    "is refused if an update is empty": [
      wrap("*** Update File: a"),
      "Invalid update hunk for a: expected at least one @@ chunk"
    ]
  }
  for (const [name, [patch, outcome]] of Object.entries(cases)) {
    it(name, () => assert.deepEqual(outcomeOf(Result.map(parsePatch(patch), ({ hunks }) => hunks)), outcome))
  }

  it("skips lines that it can't interpret, and returns them", () => {
    const patch = wrap(
      "*** Delete File: a\n+one",
      "*** Add File: b\n+one\ntwo\n+three",
      "*** Rename File: b\n+four",
      "*** Update File: c\n--- a/c\n+++ b/c\n@@\n-x\n\\ No newline at end of file\n+y",
      "*** Delete File:"
    )
    const { hunks, skipped } = Result.getOrThrow(parsePatch(patch))
    const lines = [
      { mark: "-", text: "x" },
      { mark: "+", text: "y" }
    ]
    assert.deepEqual<unknown>(hunks, [
      { type: "delete", path: "a" },
      add("b", "one\nthree"),
      { type: "update", path: "c", chunks: [{ lines }] }
    ])
    assert.sameMembers(
      [...skipped],
      [
        "+one",
        "two",
        "*** Rename File: b",
        "+four",
        "--- a/c",
        "+++ b/c",
        "\\ No newline at end of file",
        "*** Delete File:"
      ]
    )
  })

  const patch = wrap("*** Delete File: a")
  it.each([
    [["applypatch", patch], "Body"],
    [["apply_patch", "no patch"], "PatchParseError"],
    [["bash", "-lc", `cd x && apply_patch <<'EOF'\n${patch}\nEOF\n`], "Body"],
    [["bash", "-lc", `apply_patch <<EOF\n${patch}\nEOF\n`], "NotApplyPatch"],
    [["cat", patch], "NotApplyPatch"]
  ])("is recognised in the command %j", (words, type) => assert.strictEqual(maybeParseApplyPatch(words).type, type))
})

describe("an update", () => {
  const cases: Readonly<Record<string, readonly [file: string, chunks: readonly string[], after: string]>> = {
    "changes several places": [
      "a\nb\nc\nd\ne\n",
      ["@@", "-a", "+A", "@@", " d", "-e", "+E", "+F"],
      "A\nb\nc\nd\nE\nF\n"
    ],
    "searches after its context line": ["## 一\nx\n## 二\nx\n", ["@@ ## 二", "-x", "+y"], "## 一\nx\n## 二\ny\n"],
    "searches after two context lines": ["a\nb\nx\nb\nx\n", ["@@ b", "@@ b", "-x", "+y"], "a\nb\nx\nb\ny\n"],
    "may lack the first @@": ["a\nb\n", ["-a", "+A"], "A\nb\n"],
    "appends a chunk that only adds lines": ["a\nb", ["@@ a", "+c"], "a\nb\nc\n"],
    "appends before an empty last line": ["a\n\n", ["@@", "+b"], "a\nb\n\n"],
    "searches at the end of the file first if it is marked so": [
      "x\na\nx\n",
      ["@@", "-x", "+y", "*** End of File"],
      "x\na\ny\n"
    ],
    "treats an empty line without a mark as context": ["a\n\nb\n", ["@@", " a", "", "-b", "+c"], "a\n\nc\n"],
    "ignores an empty last line that the file doesn't have": ["a\nb\n", ["@@", " a", "-b", "+c", " "], "a\nc\n"],
    "keeps the file's own white space and quotes": [
      "\t他说：“好。” \nold\n",
      ["@@", ' 他说:"好。"', "-old", "+new"],
      "\t他说：“好。” \nnew\n"
    ],
    "keeps the file's marks in a changed line": [
      "称“绿地”为公园——共10²处。\n",
      ["@@", '-称"绿地"为公园--共10²处.', '+称"湿地"为公园--共10²处.'],
      "称“湿地”为公园——共10²处。\n"
    ],
    "fails if only the exponent of a number differs": [
      "共10²处\n",
      ["@@", "-共102处", "+共102个"],
      "Failed to find expected lines in f:\n共102处"
    ],
    "prefers an exact match to a nearer loose one": ["  x\nx\n", ["@@", "-x", "+y"], "  x\ny\n"],
    "keeps empty lines at the end": ["a\n\n\n", ["@@", "-a", "+b"], "b\n\n\n"],
    "can remove all lines": ["a\n", ["@@", "-a"], ""],
    "fails if its context is not found": ["a\n", ["@@ b", "-a"], "Failed to find context 'b' in f"],
    "fails if its lines are not found": ["a\nb\n", ["@@", " a", "-c"], "Failed to find expected lines in f:\na\nc"],
    "fails if its chunks are not in order": [
      "a\nb\n",
      ["@@", "-b", "@@", "-a"],
      "Failed to find expected lines in f:\na"
    ]
  }
  for (const [name, [file, chunks, after]] of Object.entries(cases)) {
    it(name, () => {
      const [hunk] = Result.getOrThrow(parsePatch(wrap("*** Update File: f", ...chunks))).hunks
      assert.strictEqual(hunk?.type, "update")
      if (hunk?.type === "update")
        assert.strictEqual(outcomeOf(deriveNewContentsFromChunks("f", hunk.chunks, file)), after)
    })
  }
})

it("generateUnifiedDiff compares lines at the same positions", () => {
  assert.strictEqual(generateUnifiedDiff("a\nb", "a\nb"), "")
  assert.strictEqual(generateUnifiedDiff("a\nb", "a\nx\nb"), "@@ -1 +1 @@\n a\n-b\n+x\n+b\n")
})
