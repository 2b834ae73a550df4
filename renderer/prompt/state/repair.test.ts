/*
 * Feeds damaged records to the repair and checks that intact parts survive while broken ones
 * disappear, down to a single empty text.
 */
import { expect, test } from "vitest"
import { textPart } from "#renderer/prompt/state/parts.ts"
import { repairPromptRecord } from "#renderer/prompt/state/repair.ts"

const picture = { type: "image", id: "1", filename: "图.png", mime: "image/png", blob: { id: "a" } }

test.for([
  [{ prompt: null, context: null }, [textPart("")]],
  [
    {
      prompt: [null, textPart("正文"), { type: "file" }, picture],
      context: { items: [7, { key: "k", path: "a.md", comment: 7 }] }
    },
    [textPart("正文"), picture]
  ],
  [{ prompt: [{ ...picture, blob: null }], cursor: "3", model: {} }, [textPart("")]]
])("a damaged record keeps its intact parts (%#)", ([stored, prompt]) => {
  // toEqual ignores undefined properties, so this also proves that the invalid cursor "3" and the
  // empty model are dropped.
  expect(repairPromptRecord(stored)).toEqual({ prompt, mode: "normal", context: { items: [] } })
})
