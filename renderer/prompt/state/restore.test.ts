/*
 * Checks both ways back to an editable prompt: from the parts of a sent message, and from a change
 * that the server refuses. Most tests build a request from a prompt, turn it into message parts
 * and extract the prompt again, sometimes damaging the parts in between. The last one runs a
 * failing mutation on a bare prompt store.
 */
import { expect, test, vi } from "vitest"
import { interjectionPart } from "#common/phrases/interjection.ts"
import { createState } from "#renderer/kit/state.ts"
import { appendKnowledgeReference } from "#renderer/prompt/handoff/payload.ts"
import { buildRequestParts, toOptimisticPart } from "#renderer/prompt/send/request.ts"
import { type Prompt, promptText, selectionFromLines, textPart } from "#renderer/prompt/state/parts.ts"
import { createPromptStateValue, promptStore } from "#renderer/prompt/state/prompt-state.ts"
import { extractPromptFromParts, runPromptRollbackMutation } from "#renderer/prompt/state/restore.ts"

/**
 * Each message also carries a comment on b.md. None of the expected prompts contains it, so every
 * use also checks that context isn't restored as typed text or as a mention.
 */
const sent = (prompt: Prompt) =>
  buildRequestParts({
    prompt,
    context: [{ type: "file", path: "b.md", comment: "改" }],
    images: [],
    sessionDirectory: "/p"
  }).map((part) => toOptimisticPart(part, "ses_1", "msg_1"))
const file = (path: string, start = 0) =>
  ({ type: "file", path, content: `@${path}`, start, end: start + path.length + 1 }) as const

test("a sent prompt is restored as it was written, including quoted material", () => {
  const written: Prompt = [
    textPart("看 "),
    { ...file("a.md", 2), selection: selectionFromLines({ start: 3, end: 5 }) },
    { type: "agent", name: "plan", content: "@plan", start: 7, end: 12 }
  ]
  const prompt = appendKnowledgeReference(written, { title: "热岛", library: "文献", kb: "k", doc: "d" })
  expect(extractPromptFromParts(sent(prompt))).toEqual(prompt)
})

test("what the user has said to a roundtable is restored without its status", () => {
  const part = { id: "p", sessionID: "s", messageID: "m", ...interjectionPart("请问\n\n出处", "圆桌插话 · 已接收") }
  expect(extractPromptFromParts([part])).toEqual([textPart("请问\n\n出处")])
})

test("a note that the model never got isn't taken for what the user has typed", () => {
  const ids = { id: "p", sessionID: "s", messageID: "m" }
  const typed = { ...ids, type: "text", text: "接着改" } as const
  expect(extractPromptFromParts([{ ...typed, text: "已连接知识库", ignored: true }, typed])).toEqual([
    textPart("接着改")
  ])
})

test("the mention of a paper whose content isn't loaded refers to its file", () => {
  // With an empty URL, the mention must come back without URL and type, as a plain reference to
  // the path.
  const parts = sent([file("论文.pdf")]).map((part) =>
    part.type === "file" && part.source ? { ...part, mime: "application/pdf", url: "" } : part
  )
  expect(extractPromptFromParts(parts)).toEqual([file("论文.pdf")])
})

test("a mention with wrong offsets is searched in the text, and a missing one is dropped", () => {
  const parts = sent([file("a.md"), file("gone.md", 5)]).map((part) =>
    part.type === "text" && !part.synthetic ? { ...part, text: "先看 @a.md 吧" } : part
  )
  expect(extractPromptFromParts(parts)).toEqual([textPart("先看 "), file("a.md", 3), textPart(" 吧", 8)])
})

// The third directory is a prefix of the path's text but not its parent, so that path stays
// absolute.
test.each([
  ["/home/u/p", "/home/u/p/docs/a.md", "docs/a.md"],
  ["/home/u/p/", "/home/u/p/docs/a.md", "docs/a.md"],
  ["/home/u/p", "/home/u/paper/a.md", "/home/u/paper/a.md"],
  ["C:\\p", "C:\\p\\a.md", "a.md"]
])("in %s, the path %s is restored as %s", (directory, path, expected) => {
  expect(extractPromptFromParts(sent([file(path)]), { directory })).toMatchObject([{ path: expected }])
})

test.each([
  [undefined, "草稿", "shell"],
  ["新写的", "新写的", "normal"]
])("a refused revert, with %s typed meanwhile, results in the text %s in %s mode", async (typed, expected, mode) => {
  const prompt = createPromptStateValue(createState(promptStore({ prompt: "草稿" })))
  prompt.setMode("shell")
  const rollback = vi.fn()
  const fail = vi.fn()
  // The request fails in both cases. If nothing was typed, the prompt still equals "旧消息", so the
  // draft and its shell mode return. Otherwise "新写的" stays, in the mode that the reset left.
  // Rollback and fail run once either way.
  await runPromptRollbackMutation({
    capturePrompt: prompt.capture,
    optimistic(state) {
      state.reset()
      state.set([textPart("旧消息")])
    },
    async request() {
      if (typed) prompt.set([textPart(typed)])
      throw new Error("no")
    },
    rollback,
    fail
  })
  expect([promptText(prompt.current()), prompt.mode(), rollback.mock.calls, fail.mock.calls]).toEqual([
    expected,
    mode,
    [[]],
    [[new Error("no")]]
  ])
})
