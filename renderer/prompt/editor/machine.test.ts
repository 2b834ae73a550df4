/*
 * Feeds the state machine a state, an event and a prompt record, and compares the next state and
 * the commands it returns. No editor is needed, since the commands are only data. The table at the
 * end instead applies edits to a prompt store, and checks the text, the caret and the offsets of
 * the parts.
 */
import { expect, test } from "vitest"
import { createState } from "#renderer/kit/state.ts"
import {
  activeSuggestionID,
  initialState,
  type PromptInputEvent,
  transitionPromptInput
} from "#renderer/prompt/editor/machine.ts"
import { createPromptEditorStore } from "#renderer/prompt/editor/prompt-editor-store.ts"
import { type FileMention, type Prompt, promptText, textPart } from "#renderer/prompt/state/parts.ts"
import { createPromptStateValue, promptStore } from "#renderer/prompt/state/prompt-state.ts"

/**
 * Its text is five characters long, so a caret of 5 in the tests below is directly behind it.
 */
const pill: FileMention = { ...textPart("@a.md"), type: "file", path: "a.md" }
const image = { type: "image", id: "i", filename: "图.png", mime: "image/png", blob: { id: "b" } } as const

/** "|" marks the caret. */
const typed = (text: string) => ({
  ...promptStore({ prompt: text.replace("|", "") }),
  ...(text.includes("|") && { cursor: text.indexOf("|") })
})

test.for([
  ["see @src", { type: "context", query: "src" }],
  ["ask @src| and more", { type: "context", query: "src" }],
  ["请看@引言", { type: "context", query: "引言" }],
  ["看 @一、绪", { type: "context", query: "一、绪" }],
  ["好，@", { type: "context", query: "" }],
  ["请看＠引言", { type: "context", query: "引言" }],
  ["/rev", { type: "command-inline", query: "rev" }],
  ["、rev", { type: "command-inline", query: "rev" }],
  ["／rev", { type: "command-inline", query: "rev" }],
  ...["、", "、引言", "、abc 和", "、abc等", "！", "！！注意", "！注意", "！Note", "！ls 是什么", "|！ls"].map(
    (text) => [text, { type: "closed" }] as const
  ),
  ...["ask @src and", "a@b", "@a@b", "/rev x", "a /rev", "好!", "问 @张三，改好了"].map(
    (text) => [text, { type: "closed" }] as const
  )
] as const)("typing %j leaves the list %j", ([text, popover]) => {
  const { state } = transitionPromptInput(initialState, { type: "input.changed" }, typed(text))
  expect(state).toEqual({ ...initialState, popover })
})

test("typing “!”, or “！” and the name of a program, starts a shell command", () => {
  const run = (text: string) => transitionPromptInput(initialState, { type: "input.changed" }, typed(text))
  expect(run("!")).toMatchObject({ state: { mode: "shell" }, commands: [{ type: "draft.setText", value: "" }] })
  // The empty object stands for the second command, which allows the shell text to become a
  // message again.
  expect(run("！ls")).toMatchObject({ state: { mode: "shell" }, commands: [{ value: "ls" }, {}] })
})

// The Chinese text must follow the first word directly or after spaces. In "git commit -m 改" a
// Latin word comes next, so it stays a command. "ls 图" has the right form, but its record doesn't
// allow a message.
test.for([
  ["ppt 里", true, "！ppt 里"],
  ["ppt，", true, "！ppt，"],
  ["python3.12 报错", true, "！python3.12 报错"],
  ["git commit -m 改", true, undefined],
  ["ls 图", false, undefined]
] as const)(
  "the shell command %j, with “！” before it: %j, becomes the message %j",
  ([text, mayBeMessage, message]) => {
    const shell = { ...initialState, mode: "shell" } as const
    const result = transitionPromptInput(
      shell,
      { type: "input.changed" },
      { ...typed(text), mode: "shell", mayBeMessage }
    )
    const commands = message ? [{ type: "draft.setText", value: message }] : []
    expect([result.state.mode, result.commands]).toEqual([message ? "normal" : "shell", commands])
  }
)

test('in the classic design, "@" works within a word, and "!" before existing text starts a shell command', () => {
  const run = (text: string, event: PromptInputEvent, state = initialState) =>
    transitionPromptInput(state, event, typed(text), true)
  const input = { type: "input.changed" } as const
  const exclamation = { type: "key.down", key: "!", ctrl: false, ids: [] } as const
  expect(run("zhang@pk", input).state.popover).toEqual({ type: "context", query: "pk" })
  expect(run("请看@a.md", input).state.popover).toEqual({ type: "context", query: "a.md" })
  expect(run("name@pku.edu.cn", input).state.popover.type).toBe("closed")
  expect(run("|ls", exclamation)).toMatchObject({ handled: true, state: { mode: "shell" } })
  // With the caret at 1 the key isn't handled, so "!" can be typed as usual.
  expect(run("l|s", exclamation).handled).toBe(false)
})

test("shell mode opens no list", () => {
  const shell = { ...initialState, mode: "shell" } as const
  for (const text of ["/usr/bin/id", "cat @"])
    expect(transitionPromptInput(shell, { type: "input.changed" }, typed(text)).state).toEqual(shell)
})

test("a finished mention before the caret is not a query", () => {
  // The "@" lies in a file part, and a query has to lie within a text part.
  const record = { ...promptStore(), prompt: [pill], cursor: 5 }
  expect(transitionPromptInput(initialState, { type: "input.changed" }, record).state.popover.type).toBe("closed")
})

test("the active row wraps around, stays active while new results contain it, and is chosen by Tab", () => {
  let state = initialState
  function run(event: PromptInputEvent) {
    const result = transitionPromptInput(state, event, typed("@"))
    state = result.state
    return result
  }
  const press = (key: string, ctrl = false) => run({ type: "key.down", key, ctrl, ids: ["a", "b", "c"] })
  run({ type: "input.changed" })
  // No row is active yet, so Enter chooses nothing. It still counts as handled.
  expect(press("enter")).toMatchObject({ handled: true, commands: [] })
  // Without an active row, up goes to the last row, "c". Down wraps to "a", Ctrl+N moves to "b",
  // and a plain "n" moves nothing.
  const moves = [press("arrowup"), press("arrowdown"), press("n", true), press("n")]
  expect(moves.map((move) => activeSuggestionID(move.state))).toEqual(["c", "a", "b", "b"])
  // "b" is still among the results and stays active, although "x" now comes first. Once "b" is
  // gone, the first result takes over.
  run({ type: "popover.results", ids: ["x", "b"] })
  expect(press("tab").commands).toEqual([{ type: "suggestion.select", id: "b" }])
  expect(activeSuggestionID(run({ type: "popover.results", ids: ["x"] }).state)).toBe("x")
  // The first Ctrl+G closes the list. The second finds none open and is left unhandled.
  expect([press("g", true).handled, press("g", true).handled]).toEqual([true, false])
})

type Store = ReturnType<typeof createPromptEditorStore>

test.for<[string, Prompt, number, (store: Store) => void, string, number]>([
  ["text before a leading mention", [pill], 0, (store) => store.addText("看"), "看@a.md", 1],
  ["text behind the last mention", [pill], 5, (store) => store.addText("看"), "@a.md看", 6],
  ["a mention for its query", [textPart("see @sr!")], 7, (store) => store.addMention(pill, 4), "see @a.md !", 10],
  ["a mention behind a mention", [pill], 5, (store) => store.addMention(pill), "@a.md@a.md ", 11],
  ["new text", [textPart("改 "), pill, textPart("!")], 1, (store) => store.setText("好"), "好@a.md", 1]
])("inserting %s keeps offsets correct and attachments last", ([, parts, cursor, change, text, caret]) => {
  const prompt = createPromptStateValue(createState(promptStore()))
  prompt.set([...parts, image], cursor)
  change(createPromptEditorStore(prompt))
  expect([promptText(prompt.current()), prompt.cursor(), prompt.current().at(-1)]).toEqual([text, caret, image])
  // Each part's offsets must cut exactly its own content out of the whole text. Images are
  // skipped, as they add no text.
  for (const part of prompt.current())
    if (part.type !== "image") expect(text.slice(part.start, part.end)).toBe(part.content)
})
