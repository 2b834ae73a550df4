/*
 * Checks that a patch becomes readable text when its header is UTF-8 but its added line is in a
 * legacy encoding.
 */
import { assert, it } from "@effect/vitest"
import { patchesByFile } from "#server/project/git/diff.ts"

it.each([
  ["Big5", "bfa4a5ab2ca448a4660a", "縣市,人口"],
  ["Shift-JIS", "8e8196bc2c935f90940a", "氏名,点数"],
  ["GB18030", "b5d8b5e32cc8cbbfda0a", "地点,人口"]
])("the patch of a file in %s is readable", (_, hex, line) => {
  const header = "diff --git a/表.csv b/表.csv\n--- a/表.csv\n+++ b/表.csv\n@@ -0,0 +1 @@\n+"
  const patch = patchesByFile({
    bytes: Buffer.concat([Buffer.from(header), Buffer.from(hex, "hex")]),
    truncated: false
  })
  // The "\n" comes from the byte 0a that ends each hex string.
  assert.strictEqual(patch.get("表.csv"), `${header}${line}\n`)
})
