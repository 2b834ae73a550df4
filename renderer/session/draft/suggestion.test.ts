/*
 * Checks how an example is merged into a draft, by comparing the flattened preview of the
 * resulting prompt.
 */
import { expect, test } from "vitest"
import { type Prompt, promptPreview, textPart } from "#renderer/prompt/state/parts.ts"
import { withSuggestion } from "#renderer/session/draft/suggestion.ts"

const mention = { type: "file", path: "提纲.md", content: "@提纲.md", start: 0, end: 6 } as const
const image = { type: "image", id: "1", filename: "图.png", mime: "image/png", blob: { id: "1" } } as const

// In the fifth row the text no longer ends with `查文献`, so the old example counts as the user's own
// text and stays.
test.for<[Prompt, string]>([
  [[textPart("")], "写引言"],
  [[textPart("我的想法")], "我的想法\n写引言"],
  [[textPart("查文献")], "写引言"],
  [[textPart("我的想法\n查文献")], "我的想法\n写引言"],
  [[textPart("查文献，近五年的")], "查文献，近五年的\n写引言"],
  [[mention, image], "[file:提纲.md]\n写引言[image:图.png]"]
])("an example replaces only the previous example, not the user's own text (%#)", ([prompt, expected]) => {
  expect(promptPreview(withSuggestion(prompt, "写引言", "查文献"))).toBe(expected)
})
