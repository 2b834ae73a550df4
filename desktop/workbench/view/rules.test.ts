import { expect, test } from "vitest"
import { closesKnowledgeSource } from "#desktop/workbench/view/knowledge.ts"
import { productNavigation } from "#desktop/workbench/view/navigation.ts"
import { readScholarPreview } from "#desktop/workbench/view/scholar.ts"
import { managerSelection } from "#desktop/workbench/view/selection.ts"

const ID = "6f1c2a34-0000-4000-8000-00000000000a"
const WRITING = "https://w.test/"
const urls = { chat: "https://c.test/", lambrek: WRITING, orrinford: "https://o.test/" }

test.each([
  ["https://w.test/latex?project=1", "embed"],
  ["https://sign-in.test/", "embed"],
  ["https://c.test:8443/", "external"],
  ["http://c.test/", "external"],
  ["https://user:secret@c.test/", "deny"],
  ["mailto:li@c.test", "deny"],
  ["file:///etc/passwd", "deny"],
  ["/chat", "deny"]
])("a link to %s: %s", (address, outcome) => {
  expect(productNavigation(address, { urls, authOrigin: "https://sign-in.test" })).toBe(outcome)
})

test.each([
  ["/journal/a", "https://c.test/", true],
  ["/subscription/requests", "https://c.test/?from=expo", true],
  ["/journals", "https://c.test/", false],
  ["/scholar", "https://c.test/", false],
  ["/journal", "https://sign-in.test/", false],
  ["/journal", "https://c.test/journal/a", false]
])("the page %s is closed by navigating to %s: %s", (path, next, ends) => {
  expect(closesKnowledgeSource(`https://c.test${path}`, next)).toBe(ends)
})

test.each([
  ["writing", `/?desktop_manager=writing&doc=${ID}`, { documentID: ID }],
  ["writing", `/latex?doc=${ID}`, {}],
  ["latex", `/latex?project=${ID}`, { projectID: ID, path: "main.tex" }],
  ["latex", `/latex?project=${ID}&file=章节/引言.tex`, { projectID: ID, path: "章节/引言.tex" }],
  ...["../a", "/a", "a//b", "a\\b"].map((file) => ["latex", `/latex?project=${ID}&file=${file}`, {}] as const)
] as const)("the %s manager at %s has selected %j", (product, path, selection) => {
  expect(managerSelection(WRITING, new URL(path, WRITING).href, product)).toEqual(selection)
  expect(managerSelection(WRITING, new URL(path, urls.chat).href, product)).toEqual({})
})

test("the texts and lists of a roundtable's state are limited, and an invalid state is refused", () => {
  const said = Array.from({ length: 40 }, (_, turn) => ({ message_id: `m${turn}`, text: "问", before_turn: turn }))
  const speakers = [
    { turn: 1, name: 7, live: "yes" },
    { turn: -1 },
    { turn: 2, content: "言".repeat(5000), live: true }
  ]
  const told = { conversation_id: ID, run_id: "short", status: "running", topic: "碳汇", speakers, interjections: said }
  const preview = readScholarPreview(told)
  expect(preview).toMatchObject({ topic: "碳汇", answer: "", speakers: [{ name: "", live: false }, { live: true }] })
  expect(preview).not.toHaveProperty("run_id")
  expect([preview?.speakers[1]?.content.length, preview?.interjections.length]).toEqual([4000, 32])
  expect(preview?.interjections[0]?.message_id).toBe("m8")
  for (const wrong of [null, [told], { ...told, conversation_id: "c" }, { ...told, status: "paused" }])
    expect(readScholarPreview(wrong)).toBeUndefined()
})
