import { expect, test } from "vitest"
import { formatCommentNote, parseCommentNote, readCommentMetadata } from "#renderer/prompt/send/comment-note.ts"
import { buildRequestParts, withAttachments } from "#renderer/prompt/send/request.ts"
import type { ContextItemInput } from "#renderer/prompt/state/items.ts"
import { type Prompt, selectionFromLines, textPart } from "#renderer/prompt/state/parts.ts"

const lines = (start: number, end: number) => selectionFromLines({ start, end })
const file = (path: string) => ({ type: "file", path, content: `@${path}`, start: 0, end: path.length + 1 }) as const

const build = (prompt: Prompt, context: ContextItemInput[] = [], sessionDirectory = "/p") =>
  buildRequestParts({ prompt, context, images: [], sessionDirectory })
const addresses = (parts: ReturnType<typeof build>) => parts.flatMap((part) => (part.type === "file" ? part.url : []))

test("part ids are created in display order, which differs from the order of the list", () => {
  const parts = buildRequestParts({
    prompt: [file("a.md"), { type: "agent", name: "plan", content: "@plan", start: 5, end: 10 }],
    context: [{ type: "file", path: "b.md", comment: "改" }],
    images: [{ mime: "image/png", filename: "图.png", url: "data:image/png;base64," }],
    sessionDirectory: "/p"
  })
  const names = (list: typeof parts) => list.map((part) => (part.type === "file" ? part.filename : part.type))
  expect(names(parts)).toEqual(["text", "a.md", "text", "b.md", "agent", "图.png"])
  expect(names(parts.toSorted((a, b) => (a.id < b.id ? -1 : 1)))).toEqual([
    "text",
    "a.md",
    "agent",
    "b.md",
    "text",
    "图.png"
  ])
})

test("large attachments are sent completely, each in its place", async () => {
  const contents = [1_300_000, 5].map((length) => Uint8Array.from({ length }, (_, index) => index % 251))
  const images = contents.map((bytes, index) => {
    const url = URL.createObjectURL(new Blob([bytes]))
    return { mime: "image/png", filename: `图${index}.png`, url }
  })
  const parts = buildRequestParts({ prompt: [textPart("看图")], context: [], images, sessionDirectory: "/p" })
  const body = JSON.stringify({ parts, agent: "build" })
  const sent = await withAttachments(new Request("/", { method: "POST", body }), parts)
  const urls = contents.map((bytes) => `data:image/png;base64,${bytes.toBase64()}`)
  const whole = parts.map((part) => (part.type === "file" ? { ...part, url: urls.shift() } : part))
  expect(await sent.json()).toEqual({ parts: whole, agent: "build" })
})

test.each([
  ["/p/", "稿#1?.md", "file:///p/%E7%A8%BF%231%3F.md"],
  ["/p", "/q/a.md", "file:///q/a.md"],
  ["C:\\p", "d\\a.md", "file:///C:/p/d/a.md"],
  ["C:\\p", "D:\\a.md", "file:///D:/a.md"]
])("in %s, the URL of %s is %s", (directory, path, url) => {
  expect(addresses(build([file(path)], [], directory))).toEqual([url])
})

test("a file is attached once, and again for each comment on it", () => {
  const comment = "对照@b.md，以及 @a.md 和 @c.md. 见@一、d.md里的@图/二、表。联系 li@example.org"
  const parts = build(
    [file("a.md")],
    [
      { type: "file", path: "a.md" },
      { type: "file", path: "a.md", comment },
      { type: "file", path: "a.md", selection: lines(3, 5) }
    ]
  )
  expect(addresses(parts)).toEqual(
    ["a.md", "a.md", "b.md", "c.md", "一、d.md", "图/二", "a.md?start=3&end=5"].map(
      (name) => `file:///p/${encodeURI(name)}`
    )
  )
  expect(build([textPart(" \n")])).toEqual([])
})

test.each([
  [undefined, "this file"],
  [lines(4, 4), "line 4"],
  [lines(9, 4), "lines 4 through 9"]
])("a comment on %j can be parsed from its note", (selection, range) => {
  const comment = { path: "第一章.md", selection, comment: "注意: 两行\n都要改\n" }
  expect(formatCommentNote(comment)).toContain(`regarding ${range} of 第一章.md: `)
  expect(parseCommentNote(formatCommentNote(comment))).toEqual(comment)
})

test("invalid comment metadata is ignored", () => {
  const kestruneComment = {
    path: "a",
    comment: "改",
    selection: { startLine: 1, startChar: 0, endLine: 2 },
    origin: "other"
  }
  expect(readCommentMetadata({ kestruneComment })).toEqual({ path: "a", comment: "改" })
  expect(readCommentMetadata({ kestruneComment: { path: "a" } })).toBeUndefined()
})
