import { createRoot, createSignal } from "solid-js"
import { expect, onTestFinished, test } from "vitest"
import { cdp, userEvent } from "vitest/browser"
import { endLostCompositions } from "#renderer/kit/composition.ts"
import { createState } from "#renderer/kit/state.ts"
import { withOffsets } from "#renderer/prompt/editor/prompt-editor-store.ts"
import { editorSelection, setEditorCursor } from "#renderer/prompt/editor/surface/caret.ts"
import { parsePromptInputEditor } from "#renderer/prompt/editor/surface/markup.ts"
import { createSurface } from "#renderer/prompt/editor/surface/surface.ts"
import { type FileMention, type InlinePart, promptText, textPart } from "#renderer/prompt/state/parts.ts"
import type { PromptSession } from "#renderer/prompt/state/prompt-session.ts"
import { createPromptStateValue, promptStore } from "#renderer/prompt/state/prompt-state.ts"
import { inputMethod } from "#renderer/test/pointer.ts"

const pill: FileMention = { ...textPart("@a.md"), type: "file", path: "a.md" }

const open = (parts: InlinePart[] = [textPart("")]) => openOn(createPrompt(parts))

function createPrompt(parts: InlinePart[]) {
  const ready = Object.assign(() => true, { promise: Promise.resolve() })
  const prompt: PromptSession = { ...createPromptStateValue(createState(promptStore())), ready, capture: () => prompt }
  prompt.set(parts)
  return prompt
}

function openOn(prompt: PromptSession) {
  const element = document.body.appendChild(document.createElement("div"))
  element.contentEditable = "true"
  element.style.whiteSpace = "pre-wrap"
  return createRoot((dispose) => {
    onTestFinished(() => (dispose(), element.remove()))
    const surface = createSurface(element, { prompt, onInput() {}, onCaretMove() {} })
    surface.focus()
    return { ...surface, prompt, dispose, text: () => promptText(prompt.current()) }
  })
}

test.for([
  ["a<div>b</div><div>c</div>", "a\nb\nc"],
  ["<div>a</div><div><br></div><p>b</p>c", "a\n\nb\nc"],
  ["a<br>b<br>", "a\nb"],
  ["a\n\n", "a\n"],
  ["<br>", ""],
  ["\u200b\n\n", ""]
] as const)("%j is read as %j, and caret offsets match that text", ([markup, text]) => {
  const { element } = open()
  element.innerHTML = markup
  expect(promptText(parsePromptInputEditor(element))).toBe(text)
  for (let offset = 0; offset <= text.length; offset++) {
    setEditorCursor(element, offset)
    expect(editorSelection(element)?.end).toBe(offset)
  }
})

test("a hidden editor leaves the caret where it is", () => {
  const { element, focus } = open()
  element.blur()
  element.style.visibility = "hidden"
  getSelection()!.setPosition(document.body, 0)
  focus()
  expect(getSelection()!.anchorNode).toBe(document.body)
})

test("typing preserves all data of a mention", async () => {
  const source = { type: "resource", text: { value: "@库", start: 0, end: 2 }, clientName: "文献", uri: "x:1" } as const
  const selection = { startLine: 3, startChar: 0, endLine: 9, endChar: 0 }
  const mentions: InlinePart[] = [
    { ...pill, content: '@<b>"库"', url: "data:text/plain;base64,5L2g", mime: "text/plain", filename: "库", source },
    { ...pill, selection },
    { ...textPart("@explore"), type: "agent", name: "explore" }
  ]
  const { prompt } = open([...mentions, textPart(" ")])
  await userEvent.keyboard("x")
  expect(prompt.current()).toEqual(withOffsets([...mentions, textPart(" x")]))
})

test("text and mentions are inserted unchanged at any position, and undone in one step", () => {
  const documents = [[""], ["甲乙"], ["甲\n"], ["\n甲\n\n乙 "], [pill], ["甲\n", pill, "\n"], [pill, " ", pill, "乙"]]
  const long = `${"长".repeat(2500)}\n\n\n文\n`
  const insertions = [["x"], ["  x  "], ["a\nb"], ["a\n"], ["\na"], ["a\n\n"], ["\t<b>&amp;\u00a0"], [pill, " "]]
  const partsOf = (pieces: (string | FileMention)[]) =>
    withOffsets(pieces.map((piece) => (typeof piece === "string" ? textPart(piece) : piece)))
  const { element, prompt, insert, text } = open()
  for (const before of documents.map(partsOf)) {
    const old = promptText(before)
    for (const [from, to] of rangesOf(before)) {
      for (const added of [...insertions, [long]].map(partsOf)) {
        prompt.reset()
        prompt.set(before)
        setEditorCursor(element, from, to)
        insert(added)
        const head = old.slice(0, from) + promptText(added)
        const which = JSON.stringify([old, from, to])
        expect([text(), prompt.cursor()], which).toEqual([head + old.slice(to), head.length])
        document.execCommand("undo")
        expect(text(), which).toBe(old)
      }
    }
  }
})

test("line breaks are typed and deleted one at a time", async () => {
  const { text } = open()
  await userEvent.keyboard("a{Shift>}{Enter}{/Shift}")
  expect(text()).toBe("a\n")
  await userEvent.keyboard("{Shift>}{Enter}{/Shift}b")
  expect(text()).toBe("a\n\nb")
  await userEvent.keyboard("{Backspace}")
  expect(text()).toBe("a\n\n")
  await userEvent.keyboard("{Backspace}{Backspace}")
  expect(text()).toBe("a")
})

test.for([
  ["{Backspace}x", "甲x丙丁"],
  ["{Delete}x", "甲乙x丁"],
  ["{ArrowRight}x", "甲乙丙x丁"],
  ["{ArrowLeft}x", "甲x乙丙丁"],
  ["{ArrowRight}{ArrowLeft}{Backspace}x", "甲x丙丁"],
  ["{ArrowRight}{Backspace}{Backspace}x", "甲x丁"]
] as const)("where a very long line is split into text nodes, %s gives %s", async ([keys, result]) => {
  const before = "文".repeat(1998)
  const after = "字".repeat(500)
  const { element, text, setCaret } = open([textPart(`${before}甲乙丙丁${after}`)])
  expect(element.childNodes[0]?.textContent).toBe(`${before}甲乙`)
  setCaret(2000)
  await userEvent.keyboard(keys)
  expect(text()).toBe(before + result + after)
})

test("an external change is shown after a composition has ended, and neither is lost", async () => {
  const { element, prompt, text, setCaret } = open()
  await inputMethod.compose("ni")
  prompt.set([pill, textPart(" ")], 6)
  setCaret(0)
  await inputMethod.compose("nihao")
  expect(element.textContent).toBe("nihao")
  await inputMethod.commit("你好")
  await userEvent.keyboard("x")
  expect(text()).toBe("@a.md 你好x")
})

test("undo and redo stop at an external change", async () => {
  const { prompt, text } = open()
  await userEvent.keyboard("a{Shift>}{Enter}{/Shift}bc{Backspace}")
  prompt.reset()
  prompt.set([textPart("退回来的话")], 5)
  await userEvent.keyboard("。{Control>}zzz{/Control}")
  expect(text()).toBe("退回来的话")
  await userEvent.keyboard("{Control>}{Shift>}zzz{/Shift}{/Control}")
  expect(text()).toBe("退回来的话。")
})

test("text that is being composed stays in the prompt it was typed into", async () => {
  const prompts = ["甲", "乙"].map((text) => createPrompt([textPart(text)]))
  const [shown, show] = createSignal(0)
  const { element, dispose } = openOn({
    ...prompts[0]!,
    capture: () => prompts[shown()]!,
    current: () => prompts[shown()]!.current()
  })
  await inputMethod.compose("ni")
  show(1)
  expect(element.textContent).toBe("乙")
  await inputMethod.compose("hao")
  dispose()
  expect(prompts.map((prompt) => promptText(prompt.current()))).toEqual(["甲ni", "乙hao"])
})

test.for([
  ["{Control>}z{/Control}", "你好"],
  ["{Control>}ax{/Control}", ""]
] as const)("%s within a word ends its composition", async ([keys, left]) => {
  endLostCompositions()
  const { composing, text } = open()
  await inputMethod.compose("ni")
  await inputMethod.commit("你好")
  await inputMethod.compose("shi")
  await userEvent.keyboard(keys)
  expect([text(), composing()]).toEqual([left, false])
})

test("Chinese can be composed directly beside a mention", async () => {
  const { text, setCaret } = open([pill])
  for (const [offset, word] of [
    [5, "后"],
    [0, "前"]
  ] as const) {
    setCaret(offset)
    await inputMethod.compose("x")
    await inputMethod.compose("xy")
    await inputMethod.commit(word)
  }
  expect(text()).toBe("前@a.md后")
})

test.for([
  ["{Home}x", "甲\nx@a.md 乙"],
  ["{Home}{Backspace}", "甲@a.md 乙"],
  ["{Home}{Delete}", "甲\n 乙"],
  ["{Home}{ArrowRight}x", "甲\n@a.mdx 乙"],
  ["{Home}{ArrowLeft}x", "甲x\n@a.md 乙"],
  ["{Home}{ArrowLeft}{ArrowRight}x", "甲\nx@a.md 乙"],
  ["{ArrowLeft}{ArrowLeft}{ArrowLeft}x", "甲\nx@a.md 乙"],
  ["{Shift>}{Home}{/Shift}x", "甲\nx"],
  ["{Home}{Shift>}{Enter}{/Shift}x", "甲\n\nx@a.md 乙"],
  ["{Home}x{Backspace}{Backspace}", "甲@a.md 乙"],
  ["{Backspace}{Backspace}{Backspace}x", "甲\nx"],
  ["{Backspace}{Backspace}{Backspace}{Backspace}x", "甲x"],
  ["{Home}{Shift>}{ArrowRight}{/Shift}x", "甲\nx 乙"],
  ["{Home}{Shift>}{ArrowLeft}{/Shift}x", "甲x@a.md 乙"],
  ["{Backspace}{Backspace}{Backspace}{Control>}z{/Control}", "甲\n@a.md"],
  ["{Home}xy{Control>}z{/Control}", "甲\n@a.md 乙"]
] as const)("on a line that begins with a mention, %s gives %j", async ([keys, wanted]) => {
  const { text } = open([textPart("甲\n"), pill, textPart(" 乙")])
  await userEvent.keyboard(keys)
  expect(text()).toBe(wanted)
})

test.for([
  ["{Backspace}", ""],
  ["{Delete}", ""],
  ["x", "x"],
  ["{Control>}x{/Control}", ""]
] as const)(
  "%s on a long selected text gives %j without a layout for each piece, and is undone",
  async ([keys, result]) => {
    const long = "绿地与热岛。\n".repeat(6000)
    const { element, insert, text } = open()
    // Only where a container query applies does Chromium lay out the text again after each node that it deletes.
    const style = document.head.appendChild(document.createElement("style"))
    onTestFinished(() => style.remove())
    style.textContent = "body { container-type: inline-size } @container (width > 1px) { div { color: black } }"
    insert([textPart(long)])
    for (const [start, end] of [
      [0, long.length],
      [10_003, 40_001]
    ] as const) {
      setEditorCursor(element, start, end)
      const before = await layoutCount()
      await userEvent.keyboard(keys)
      expect((await layoutCount()) - before).toBeLessThan(25)
      expect(text()).toBe(long.slice(0, start) + result + long.slice(end))
      await userEvent.keyboard("{Control>}z{/Control}")
      expect([text(), editorSelection(element)]).toEqual([long, { start, end }])
    }
  }
)

test("pasting over a long text is undone in one step", () => {
  const long = "绿地与热岛。\n".repeat(300)
  const { element, insert, text } = open()
  insert([textPart(long)])
  setEditorCursor(element, 0, long.length)
  insert([textPart("摘要")])
  expect(text()).toBe("摘要")
  document.execCommand("undo")
  expect(text()).toBe(long)
})

test("a word that is composed over a long selected text replaces it", async () => {
  const { insert, text } = open()
  insert([textPart("绿地与热岛。\n".repeat(300))])
  await userEvent.keyboard("{Control>}a{/Control}")
  await inputMethod.compose("ni")
  await inputMethod.commit("你")
  expect(text()).toBe("你")
})

test("cutting a mention copies its plain text", () => {
  const { element, text } = open([textPart("甲"), pill, textPart("乙")])
  const clipboardData = new DataTransfer()
  setEditorCursor(element, 0, 6)
  element.dispatchEvent(new ClipboardEvent("cut", { clipboardData }))
  expect([clipboardData.getData("text/plain"), text()]).toEqual(["甲@a.md", "乙"])
})

async function layoutCount() {
  await cdp().send("Performance.enable", {})
  const { metrics } = (await cdp().send("Performance.getMetrics", {})) as { metrics: { name: string; value: number }[] }
  return metrics.find(({ name }) => name === "LayoutCount")!.value
}

/** Returns all selections that don't start or end inside a mention. */
function rangesOf(parts: InlinePart[]) {
  const places = [...Array(promptText(parts).length + 1).keys()].filter(
    (at) => !parts.some(({ type, start, end }) => type === "file" && start < at && at < end)
  )
  return places.flatMap((from) => places.filter((to) => to >= from).map((to) => [from, to] as const))
}
