import { assert, it } from "@effect/vitest"
import { withShortPatches } from "#server/session/summary.ts"

it("the summary keeps short patches, and only the line counts of very long ones", () => {
  const diff = (file: string, length: number) => ({ file, additions: 1, deletions: 0, patch: "+".repeat(length) })
  const data = diff("data.csv", 999_990)
  const paper = diff("论文.tex", 11)
  const notes = diff("笔记.txt", 0)
  assert.deepStrictEqual(withShortPatches([data, paper, notes]), [{ ...data, patch: "" }, paper, notes])
  assert.deepStrictEqual(withShortPatches([data, notes]), [data, notes])
})
