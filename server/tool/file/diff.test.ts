/*
 * Checks `fileDiff` on lines beyond its length limit: a partly changed one is cut to 200
 * characters around the change, a fully removed one stays whole.
 */
import { assert, it } from "@effect/vitest"
import { fileDiff } from "#server/tool/file/diff.ts"

const long = "文".repeat(500_000)
const near = "文".repeat(200)

it("cuts a very long line to the changed part and its surroundings", () => {
  const { patch, ...rest } = fileDiff("a", `${long}\n${long}旧${long}\n`, `${long}\n${long}新${long}\n`)
  assert.strictEqual(
    patch,
    `--- a\n+++ a\n@@ -1,2 +1,2 @@\n …${near.slice(1)}\n-…${near}旧${near}…\n+…${near}新${near}…\n`
  )
  // Both texts together exceed `maxTextLength`, so `before` and `after` are absent.
  assert.deepEqual(rest, { file: "a", additions: 1, deletions: 1 })
})

it("shows a removed long line completely", () => {
  for (const after of ["a\n", "a\nb\n"])
    assert.isTrue(fileDiff("a", `a\n${long}\n`, after).patch.includes(`-${long}\n`))
})
