import { expect, test } from "vitest"
import type { Part } from "#common/records/message.ts"
import { toolPart } from "#renderer/test/parts.tsx"
import { textPart } from "#renderer/test/records.ts"
import { editsBefore } from "#renderer/timeline/artifact/parts.ts"
import { groupMessageParts, renderable, sameGroup } from "#renderer/timeline/part/group.ts"
import { partDefaultOpen } from "#renderer/timeline/tool/open.ts"
import { registerToolGroup } from "#renderer/timeline/tool/registry.ts"

const text = (id: string) => textPart(id, "m", "正文")
const file = (id: string, tool: string, filePath: string, outcome = {}) => toolPart(id, tool, { filePath }, outcome)
const step = (id: string, document: string) => toolPart(id, "compile", { document })
const group = (parts: Part[]) =>
  groupMessageParts(
    parts.map((part) => ({ messageID: "m", part })),
    "/论文"
  )

registerToolGroup({
  name: "latex",
  key: (part) => (part.tool === "compile" ? String(part.state.input["document"]) : undefined),
  render: () => null
})

test.each<[string, Part[], Record<string, string>]>([
  [
    "a text breaks a run of lookups",
    [file("a", "read", "data.bin"), toolPart("b", "grep"), text("c"), toolPart("d", "glob")],
    { "context:a": "a b", "part:m:c": "c", "context:d": "d" }
  ],
  [
    "a file with a preview has its own card",
    [toolPart("a", "grep"), file("b", "read", "引言.TEX"), file("c", "read", "html")],
    { "context:a": "a", "part:m:b": "b", "context:c": "c" }
  ],
  [
    "one file under two spellings shows its last completed call in its first place",
    [
      file("a", "write", "./图/../p.html"),
      text("b"),
      file("c", "edit", "\\论文\\p.html"),
      file("d", "write", "p.html", { status: "running" })
    ],
    { "part:m:a": "c", "part:m:b": "b" }
  ],
  [
    "reading a text again leaves its change in view",
    [file("a", "read", "引言.md"), file("b", "edit", "引言.md"), file("c", "read", "引言.md")],
    { "part:m:a": "b" }
  ],
  [
    "a failed call keeps its card",
    [file("a", "write", "p.html", { error: "no" }), file("b", "write", "p.html")],
    { "part:m:a": "a", "part:m:b": "b" }
  ],
  [
    "a registered group takes unbroken runs of one key",
    [toolPart("a", "grep"), step("b", "甲"), step("c", "甲"), step("d", "乙"), text("e"), step("f", "乙")],
    { "context:a": "a", "tools:latex:b": "b c", "tools:latex:d": "d", "part:m:e": "e", "tools:latex:f": "f" }
  ]
])("%s", (_, parts, expected) => {
  const shown = group(parts).map((entry) => [
    entry.key,
    (entry.type === "part" ? [entry.ref] : entry.refs).map(({ partID }) => partID).join(" ")
  ])
  expect(shown).toEqual(Object.entries(expected))
})

test("the card of an edit includes the file's completed edits since it was last written as a whole", () => {
  const parts = [
    file("a", "edit", "引言.tex"),
    file("b", "write", "引言.tex"),
    file("c", "edit", "/论文/引言.tex"),
    file("d", "edit", "结论.tex"),
    file("e", "edit", "引言.tex", { error: "no" }),
    file("f", "read", "引言.tex"),
    file("g", "edit", "引言.tex")
  ]
  expect(editsBefore(parts.at(-1)!, parts, "/论文").map(({ id }) => id)).toEqual(["c"])
})

test("a group counts as changed if it gets another call, or if its card shows another call", () => {
  const parts = [file("a", "write", "p.html"), toolPart("b", "grep")]
  const unchanged = (more: Part) => group([...parts, more]).map((now, index) => sameGroup(now, group(parts)[index]!))
  expect(unchanged(toolPart("c", "glob"))).toEqual([true, false])
  expect(unchanged(file("c", "edit", "p.html"))).toEqual([false, true])
})

test("a part is visible if it has text, or is a call that the question dock doesn't show", () => {
  const reasoning: Part = { ...text("r"), type: "reasoning", time: { start: 1 } }
  expect(renderable(textPart("a", "m", " \n\u3000"))).toBe(false)
  expect(renderable(textPart("a", "m", ""), true, { a: "还在写" })).toBe(true)
  expect(renderable(textPart("a", "m", "重试之前", { ignored: true }))).toBe(false)
  expect([renderable(reasoning), renderable(reasoning, false)]).toEqual([true, false])
  expect(renderable({ ...reasoning, ignored: true })).toBe(false)
  expect(renderable(toolPart("q", "question", {}, { status: "running" }))).toBe(false)
  expect(renderable(toolPart("q", "question", {}, { error: "dismissed" }))).toBe(true)
})

test.each([
  ["bash", {}, true],
  ["edit", { filediff: { additions: 1, deletions: 3 } }, true],
  ["edit", { filediff: { additions: 0, deletions: 3 } }, false],
  ["apply_patch", { files: [{ type: "delete" }, { type: "add" }] }, true],
  ["apply_patch", { files: [{ type: "delete" }] }, false],
  ["todowrite", {}, undefined]
])("whether a card of %s with %j starts open if both settings are on: %s", (tool, metadata, open) => {
  expect(partDefaultOpen(toolPart("a", tool, {}, { metadata }), true, true)).toBe(open)
})
