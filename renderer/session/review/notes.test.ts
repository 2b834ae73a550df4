/*
 * Writes a draft under one session key, looks at the same path under another, then calls
 * `createNotes` afresh to check that the text and its line outlive the first instance.
 */
import { expect, test } from "vitest"
import { quoteLines } from "#renderer/review/comment/quote.ts"
import { createNotes } from "#renderer/session/review/notes.ts"

test("an unfinished comment is restored after a visit to another project", () => {
  const line = { start: 3, end: 3 }
  const note = createNotes(() => "会话一")("论文.tex")
  note.openDraft(line, quoteLines(["甲", "乙", "丙"], line))
  note.setDraft("这里要补引用")
  expect(createNotes(() => "会话二")("论文.tex").commenting()).toBeNull()
  const back = createNotes(() => "会话一")("论文.tex")
  expect([back.draft(), back.commenting()]).toEqual(["这里要补引用", line])
})
