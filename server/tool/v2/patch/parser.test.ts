/*
 * Feeds patches to the strict parser and compares the hunks, or the exact message of the refusal.
 * One last case goes a step further and applies a chunk to a text, to fix where added lines land.
 */
import { assert, describe, it } from "@effect/vitest"
import { Result } from "effect"
import { deriveNewContentsFromChunks } from "#server/tool/patch/apply.ts"
import { parsePatchHunks } from "#server/tool/v2/patch/parser.ts"

/**
 * Adds the two markers, so that a case lists only the lines between them, and reduces an error to
 * its message for comparison.
 */
const parse = (...lines: readonly string[]) =>
  Result.mapError(parsePatchHunks(["*** Begin Patch", ...lines, "*** End Patch"].join("\n")), ({ message }) => message)

it("parses every kind of hunk", () => {
  // The context line that reads "*** End Patch" has a leading space. The search for the end marker
  // ignores that space, so this passes only because the last marker counts.
  const hunks = parse(
    "*** Add File: 新.md",
    "+一",
    "+",
    "*** Update File: a.md",
    "*** Move to: b.md",
    "@@ ## 方法",
    " *** End Patch",
    "-old",
    "+new",
    "@@",
    "+last",
    "*** End of File",
    "*** Delete File: c.md"
  )
  // The lines "+一" and "+" are joined with a line feed, which gives "一\n". A bare "@@" leaves out
  // `change_context` altogether, and the strict comparison would notice a key that is undefined.
  assert.deepStrictEqual(Result.getOrThrow(hunks), [
    { type: "add", path: "新.md", contents: "一\n" },
    {
      type: "update",
      path: "a.md",
      move_path: "b.md",
      chunks: [
        {
          change_context: "## 方法",
          lines: [
            { mark: " ", text: "*** End Patch" },
            { mark: "-", text: "old" },
            { mark: "+", text: "new" }
          ]
        },
        { lines: [{ mark: "+", text: "last" }], is_end_of_file: true }
      ]
    },
    { type: "delete", path: "c.md" }
  ])
})

describe("refuses an invalid patch", () => {
  // Blank lines are refused both between hunks and within a chunk, where an empty line needs its
  // mark. Headers without a path fail with or without a trailing space.
  it.each<[string, readonly string[]]>([
    ["Invalid patch line: ", ["*** Delete File: a", "", "*** Delete File: b"]],
    ["Invalid patch line: x", ["x"]],
    ["Invalid add file path", ["*** Add File: "]],
    ["Invalid add file line: b", ["*** Add File: a", "+a", "b"]],
    ["Invalid delete file path", ["*** Delete File:"]],
    ["Invalid update file path", ["*** Update File:"]],
    ["Invalid move file path", ["*** Update File: a", "*** Move to: ", "@@", "+b"]],
    ["Invalid update file line: +b", ["*** Update File: a", "+b"]],
    ["Invalid update chunk line: ", ["*** Update File: a", "@@", "+b", "", "+c"]],
    ["Invalid update hunk for a: expected at least one @@ chunk", ["*** Update File: a"]]
  ])("%s", (message, lines) => {
    assert.deepStrictEqual(parse(...lines), Result.fail(message))
  })

  it("refuses a patch without markers", () => {
    assert.isTrue(Result.isFailure(parsePatchHunks("*** Delete File: a")))
  })
})

it("can add lines after an empty last line", () => {
  // With neither context nor old lines the chunk goes to the end. The empty line of "x\n\n" is
  // kept, and "new" follows it with its own line feed.
  const chunks = [{ lines: [{ mark: "+", text: "new" }] }] as const
  assert.deepStrictEqual(deriveNewContentsFromChunks("a", chunks, "x\n\n", "end"), Result.succeed("x\n\nnew\n"))
})
