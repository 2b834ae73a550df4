/*
 * Tests the way from a window event to the prompt. Each test registers one or more message boxes
 * through composer(), fires an event with hand(), and looks at what the event's "handled" field
 * holds and what reached the prompt or send(). Quotes and references are inserted into the prompt,
 * while requests are sent at once as prompts of their own. The receivers listen on the shared
 * window, so every registration is undone when its test finishes.
 */
import { expect, onTestFinished, test, vi } from "vitest"
import { createState } from "#renderer/kit/state.ts"
import { latexSelectionLimit } from "#renderer/platform/event/handoff.ts"
import type { Handled } from "#renderer/platform/event/table.ts"
import { type HandoffComposer, registerHandoffs } from "#renderer/prompt/handoff/receivers.ts"
import { type Prompt, promptText } from "#renderer/prompt/state/parts.ts"
import { createPromptStateValue, promptStore } from "#renderer/prompt/state/prompt-state.ts"

/**
 * Builds a message box with the text "看" in session "ses_1". Any part can be replaced by an
 * override, and "hidden" hides its element.
 */
function composer({ hidden = false, ...overrides }: Partial<HandoffComposer> & { hidden?: boolean } = {}) {
  const element = document.body.appendChild(Object.assign(document.createElement("div"), { hidden }))
  // Readiness is a function that also carries a promise, so both forms are provided, and both say
  // that the prompt is loaded.
  const ready = Object.assign(() => true, { promise: Promise.resolve() })
  const prompt = { ...createPromptStateValue(createState(promptStore({ prompt: "看" }))), ready }
  const setCaret = vi.fn()
  const send = vi.fn(async (_: Prompt) => true)
  // The caret stands at 0, yet the tests expect quotes at the end of the text, so the insertion
  // does not follow the caret.
  const editor = () => ({ element, focus() {}, caret: () => 0, setCaret })
  const defaults = {
    prompt,
    editor,
    send,
    session: () => "ses_1",
    reveal() {},
    beforeSubmit: () => true
  }
  // registerHandoffs returns the function that removes its listeners. Without the cleanup, boxes
  // of earlier tests would also answer later events.
  onTestFinished(registerHandoffs({ ...defaults, ...overrides }))
  onTestFinished(() => element.remove())
  return { prompt, setCaret, send }
}

/**
 * Returns what the receiver has written to the event. dispatchEvent runs the listeners before it
 * returns, so the value is there at once, and undefined means that nobody took the request. The
 * copy keeps "handled" out of the request, which can then be used again.
 */
function hand(type: string, request: object) {
  const detail: Handled = { ...request }
  dispatchEvent(new CustomEvent(type, { detail }))
  return detail.handled
}

/**
 * fetch can read a data URL, so the payload is decoded here independently of the code that encoded
 * it.
 */
const payloadOf = async (prompt: Prompt) => (await fetch(prompt.find((part) => part.type === "file")!.url!)).text()

test("only the visible message box receives a quote, and inserts it once", async () => {
  // Registered first, so it would get the quote if the order alone decided.
  const hidden = composer({ hidden: true })
  const shown = composer()
  const selection = { projectID: "p", path: "main.tex", startLine: 3, endLine: 4, text: "热岛效应" }
  // One character over the limit is enough for the selection to be refused by both boxes.
  expect(
    hand("quorvel:latex-selection", { selection: { ...selection, text: "x".repeat(latexSelectionLimit + 1) } })
  ).toBeUndefined()
  // The repeated quote is reported as handled too, although it adds nothing to the prompt.
  expect([hand("quorvel:latex-selection", { selection }), hand("quorvel:latex-selection", { selection })]).toEqual([
    true,
    true
  ])

  expect([hidden, shown].map(({ prompt }) => promptText(prompt.current()))).toEqual(["看", "看 @LaTeX/main.tex:3-4 "])
  expect(JSON.parse(await payloadOf(shown.prompt.current()))).toMatchObject({
    kind: "latex_selection",
    text: "热岛效应"
  })
  expect(shown.setCaret).toHaveBeenLastCalledWith(22)
})

test("a long title is truncated between characters in the mention, and complete in the payload", async () => {
  const { prompt } = composer()
  // After the line breaks have become one space, "城市 " takes 3 of the 80 units. The other 77 hold
  // 38 characters of two units each and half of another, which is dropped.
  const title = `城市\n\n${"𠮷".repeat(100)}`
  hand("quorvel:knowledge-reference", { reference: { title, library: "文献", kb: "k", doc: "d" } })
  expect(promptText(prompt.current())).toBe(`看 @文献/城市 ${"𠮷".repeat(38)} `)
  // The payload has the title with its line breaks and all 100 characters.
  expect(JSON.parse(await payloadOf(prompt.current()))).toMatchObject({ title })
})

test("a request is sent only to its own session, and only while its failure is the latest", async () => {
  let isCurrent = true
  // The first call allows the submission, but makes the failure outdated while doing so. This
  // stands for a new compilation that starts during the preparation. Later calls just return true.
  const beforeSubmit = vi.fn(() => true).mockImplementationOnce(() => !(isCurrent = false))
  const { send } = composer({ beforeSubmit })
  const context = { documentID: "d", selection: "一段", blocks: [] }
  // The box belongs to "ses_1", so a request for "ses_2" finds no receiver.
  expect(hand("quorvel:word-input", { sessionID: "ses_2", action: "润色", context })).toBeUndefined()

  // The log is longer than the 16,000 that are kept, and its only useful line is at the end.
  const fix = {
    sessionID: "ses_1",
    action: "修复",
    projectID: "p",
    log: `${"x".repeat(20_000)}\n! Missing $ inserted.\n`,
    isCurrent: () => isCurrent
  }
  // The request is taken, as there is a promise to wait for, but it resolves to false because the
  // failure is no longer current.
  expect(await hand("quorvel:latex-compile-fix", fix)).toBe(false)
  isCurrent = true
  expect(await hand("quorvel:latex-compile-fix", fix)).toBe(true)
  expect(await hand("quorvel:word-input", { sessionID: "ses_1", action: " 润色 ", context })).toBe(true)

  // Each call has the prompt as its one argument, so flattening by one level gives the list of
  // prompts. The outdated request must not appear in it.
  const prompts = send.mock.calls.flat(1)
  expect(prompts.map(promptText)).toEqual(["修复 @LaTeX", "润色 @Lambrek选区"])
  // The diagnosis is the third paragraph, after the two with instructions.
  const diagnosis = (await payloadOf(prompts[0]!)).split("\n\n")[2]!
  // An exact comparison: the session, the action and the fields that were not given must not
  // appear in the diagnosis.
  expect(JSON.parse(diagnosis)).toEqual({
    projectID: "p",
    log: expect.stringContaining("! Missing $"),
    logTruncated: true
  })
})
