/*
 * Checks how the parts of a user message are split into marked text, comments and attachments. The
 * helpers below build parts with fixed ids, and the mentions carry offsets into the message text.
 */
import { expect, test } from "vitest"
import type { FilePart, Part } from "#common/records/message.ts"
import { formatCommentNote } from "#renderer/prompt/send/comment-note.ts"
import { textPart } from "#renderer/test/records.ts"
import {
  highlightMentions,
  messageAttachments,
  messageComments,
  messageText
} from "#renderer/timeline/message/message-content.ts"

const place = { id: "p", messageID: "m", sessionID: "s" }
const file = (filename: string, url: string): FilePart => ({
  ...place,
  type: "file",
  mime: "text/plain",
  filename,
  url
})
const mention = (start: number, end: number): Part => ({
  ...file("甲.md", "file:///甲.md"),
  source: { type: "file", path: "甲.md", text: { value: "", start, end } }
})
const agent = (start: number, end: number): Part => ({
  ...place,
  type: "agent",
  name: "a",
  source: { value: "", start, end }
})

test.each([
  [[mention(2, 7)], "看 [file @甲.md] 吧"],
  [[agent(2, 4), mention(2, 7)], "看 [file @甲.md] 吧"],
  [[mention(3, 8), agent(2, 4)], "看 [agent @甲].md 吧"],
  [[mention(40, 50)], "看 @甲.md 吧"]
])("highlighting mentions loses or repeats no letter of the text, case %#", (parts, marked) => {
  const segments = highlightMentions("看 @甲.md 吧", parts)
  expect(segments.map(({ text, highlight }) => (highlight ? `[${highlight} ${text}]` : text)).join("")).toBe(marked)
})

// Both files are named `乙.tex`, so only the decoded path can tell the commented one from the real
// attachment. The mentioned file isn't listed as an attachment either.
test("a comment on a file appears neither as text nor as an attachment of the message", () => {
  const note = textPart("n", "m", formatCommentNote({ path: "章/乙.tex", comment: "太长" }), { synthetic: true })
  const commented = file("乙.tex", `file:///${encodeURIComponent("章")}/乙.tex?start=1&end=2`)
  const parts = [note, commented, mention(0, 1), file("丙.txt", "data:,"), file("乙.tex", "file:///新章/乙.tex")]
  expect(messageText(parts)).toBeUndefined()
  expect(messageComments(parts)).toMatchObject([{ path: "章/乙.tex", comment: "太长" }])
  expect(messageAttachments(parts).map(({ filename }) => filename)).toEqual(["丙.txt", "乙.tex"])
})
