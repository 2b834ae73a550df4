/*
 * Drives the viewer in a real browser and checks searching, selecting, copying, redrawing and
 * media. Most tests start with show, which mounts a viewer in a scroller 300 pixels high, below a
 * text field that serves as a place outside the viewer. It waits for the first onRendered and
 * returns queries into the shadow root. Rows, highlights and scroll positions settle some time
 * after an action, so most results are polled, and a row must be queried again after scrolling
 * because it may have been replaced.
 */
import { type Component, createSignal, type ParentProps } from "solid-js"
import { expect, onTestFinished, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { copyWithoutTheme } from "#renderer/content/copy.ts"
import { fileDiffFromPatch } from "#renderer/content/diff/patch.ts"
import { File } from "#renderer/content/file/file.tsx"
import type { FileProps } from "#renderer/content/file/props.ts"
import type { SelectedLineRange } from "#renderer/state/file/selection.ts"
import { mount } from "#renderer/test/platform.tsx"
import "#renderer/style.css"

/**
 * Line numbers count from 1, and every line ends with a newline: lines(2, { 2: "x" }) gives "第 1
 * 行\nx\n".
 */
const lines = (count: number, special: Record<number, string> = {}) =>
  Array.from({ length: count }, (_, index) => `${special[index + 1] ?? `第 ${index + 1} 行`}\n`).join("")
const text = (contents: string) => ({ name: "论文.tex", contents })

/**
 * Props may be getters that read a signal; the spread keeps them reactive, so a test can change
 * them after mounting. The onRendered given here comes after the spread and replaces one in the
 * props.
 */
async function show(props: FileProps, wrapper?: Component<ParentProps>) {
  const onRendered = vi.fn()
  const { container } = await mount(
    () => (
      <>
        <textarea aria-label="提问" />
        <div data-testid="scroller" style={{ height: "300px", overflow: "auto" }}>
          <File {...props} onRendered={onRendered} />
        </div>
      </>
    ),
    { ...(wrapper && { wrapper }) }
  )
  await expect.poll(() => onRendered).toHaveBeenCalled()
  // Queries anew on each call, since scrolling replaces rows. It looks only into the first viewer
  // of the page.
  const all = (selector: string) => [
    ...container.querySelector("diffs-container")!.shadowRoot!.querySelectorAll<HTMLElement>(selector)
  ]
  const numbers = (mark: string) => all(`[data-line][${mark}]`).map((row) => Number(row.dataset["line"]))
  return { all, numbers, scroller: page.getByTestId("scroller").element(), onRendered }
}

/**
 * Needs the focus in or next to a viewer, because the shortcut opens no search elsewhere.
 */
async function find(query: string) {
  await userEvent.keyboard("{Control>}f{/Control}")
  await page.getByPlaceholder("在文件中查找").fill(query)
}

const counter = () => page.getByRole("search").getByRole("status")

/** Returns the line and the text of the current match, once it is in view. */
function currentMatch(scroller: Element) {
  // The match is a CSS highlight, not an element, so its range is read from the registry. While
  // the range is missing or partly outside the scroller the result is undefined, which lets
  // callers poll.
  const [range] = CSS.highlights.get("kestrune-find-current") ?? []
  if (!(range instanceof Range)) return undefined
  const box = range.getBoundingClientRect()
  const view = scroller.getBoundingClientRect()
  const line = range.startContainer.parentElement?.closest("[data-line]")?.getAttribute("data-line")
  return box.top >= view.top && box.bottom <= view.bottom ? `${line}:${range.toString()}` : undefined
}

test("find reaches a line far outside the rendered rows, and marks exactly the word", async () => {
  // Lowercasing "İ" makes two code units of one. In the lowercased line "needle" starts at 5
  // instead of 3, so an index taken from there would mark the wrong characters.
  const { all, scroller } = await show({ mode: "text", file: text(lines(5000, { 4321: "İİ needle" })) })
  expect(all("[data-line]").length).toBeLessThan(500)
  // With the focus in the text field outside the viewer, the shortcut must not open the search.
  await page.getByLabelText("提问").click()
  await userEvent.keyboard("{Control>}f{/Control}")
  expect(page.getByRole("search").query()).toBeNull()

  await userEvent.click(all("[data-line]")[0]!)
  // The spaces and capitals must not matter: the query still finds "needle".
  await find(" NEEDLE ")
  await expect.element(counter()).toHaveTextContent("1/1")
  await expect.poll(() => currentMatch(scroller)).toBe("4321:needle")
  await userEvent.keyboard("{Escape}")
  expect(CSS.highlights.has("kestrune-find-current")).toBe(false)
})

test("Ctrl+F searches the viewer next to the focused button, but none in another panel", async () => {
  const drawn = [vi.fn(), vi.fn()]
  const card = text("摘要\n")
  const chapter = text("奉天\n")
  await mount(() => (
    <>
      <File mode="text" file={card} onRendered={drawn[0]!} />
      <section>
        <button>源码</button>
        <File mode="text" file={chapter} onRendered={drawn[1]!} />
      </section>
      <section aria-label="PDF">
        <button>放大</button>
      </section>
    </>
  ))
  for (const each of drawn) await expect.poll(() => each).toHaveBeenCalled()
  await page.getByRole("button", { name: "放大" }).click()
  await userEvent.keyboard("{Control>}f{/Control}")
  expect(page.getByRole("search").query()).toBeNull()
  // This button shares a section with the second viewer only. The single match shows that the
  // chapter was searched, as the card doesn't contain the word.
  await page.getByRole("button", { name: "源码" }).click()
  await find("奉天")
  await expect.element(counter()).toHaveTextContent("1/1")
})

test.for(["unified", "split"] as const)(
  "find steps through both sides of a %s diff, but skips its folded lines",
  async (diffStyle) => {
    const before = text(`${lines(2000, { 2: "绿地（折叠）" })}旧的绿地\n`.replaceAll(/^第 (\d{3,})/gm, "旧 $1"))
    const after = text(`${lines(2000, { 2: "绿地（折叠）", 150: "绿地与绿地" })}`)
    const { scroller } = await show({ mode: "diff", diffStyle, before, after })
    await find("绿地")
    await expect.element(counter()).toHaveTextContent("1/3")
    const seen = []
    for (const key of ["{Shift>}{Enter}{/Shift}", "{Enter}"]) {
      await userEvent.keyboard(key)
      seen.push(await vi.waitUntil(() => currentMatch(scroller), { timeout: 10_000 }))
    }
    expect(seen).toEqual(diffStyle === "split" ? ["2001:绿地", "150:绿地"] : ["150:绿地", "2001:绿地"])
  }
)

test("a selection and a comment outside the drawn rows appear when the user scrolls there", async () => {
  // The selection is given backwards, from 2999 to 2998, and must still cover both lines.
  const { numbers, scroller } = await show({
    mode: "diff",
    before: text(""),
    after: text(lines(3000)),
    selectedLines: { start: 2999, end: 2998 },
    commentedLines: [{ start: 3000, end: 3000, side: "additions" }]
  })
  // Scrolls again at each poll, because the scroll height rests on estimates until the rows are
  // measured.
  const scrolledToEnd = (mark: string) => () => (scroller.scrollTo(0, scroller.scrollHeight), numbers(mark))
  await expect.poll(scrolledToEnd("data-selected-line")).toEqual([2998, 2999])
  await expect.poll(scrolledToEnd("data-comment-selected")).toEqual([3000])
})

test("a patch with limited context keeps its line numbers, and a selection of lines that it lacks is dropped", async () => {
  const [selected, setSelected] = createSignal<SelectedLineRange>({ start: 41, end: 41 })
  const { numbers, scroller } = await show({
    mode: "diff",
    fileDiff: fileDiffFromPatch("a.md", "@@ -40,2 +40,2 @@\n 甲\n-乙\n+丙\n"),
    get selectedLines() {
      return selected()
    }
  })
  expect(numbers("data-selected-line")).toEqual([41])
  setSelected({ start: 3, end: 41 })
  await expect.poll(() => numbers("data-selected-line")).toEqual([])
  await find("丙")
  await expect.poll(() => currentMatch(scroller)).toBe("41:丙")
})

test("a drag over the line numbers and one over the text both select lines, but only the first reports a number selection", async () => {
  const onLineSelectionEnd = vi.fn()
  const onLineNumberSelectionEnd = vi.fn()
  const file = { name: "笔记.txt", contents: lines(9, { 6: "甲".repeat(20), 8: "乙".repeat(20) }) }
  const { all, numbers } = await show({
    mode: "text",
    file,
    enableLineSelection: true,
    onLineSelectionEnd,
    onLineNumberSelectionEnd
  })
  await userEvent.dragAndDrop(all('[data-column-number="2"]')[0]!, all('[data-column-number="4"]')[0]!)
  await expect.poll(() => onLineNumberSelectionEnd.mock.calls).toMatchObject([[{ start: 2, end: 4 }]])

  await userEvent.dragAndDrop(all('[data-line="6"]')[0]!, all('[data-line="8"]')[0]!)
  // This callback gets both drags, the one over the numbers and the one over the text.
  await expect.poll(() => onLineSelectionEnd.mock.calls).toMatchObject([[{ start: 2, end: 4 }], [{ start: 6, end: 8 }]])
  expect(numbers("data-selected-line")).toEqual([6, 7, 8])
  expect(getSelection()?.toString()).toContain("第 7 行")
  expect(onLineNumberSelectionEnd).toHaveBeenCalledOnce()
})

test("by keyboard, a paragraph higher than the view is shown from its start", async () => {
  const file = { name: "笔记.txt", contents: lines(40, { 5: "长句。".repeat(900) }) }
  const { all, scroller } = await show({ mode: "text", file, enableLineSelection: true })
  await page.getByLabelText("提问").click()
  await userEvent.keyboard("{Tab}{ArrowDown>5/}")
  const distance = () => all('[data-line="5"]')[0]!.getBoundingClientRect().top - scroller.getBoundingClientRect().top
  // The height to be shown is capped at that of the view, so the paragraph's start lands exactly
  // on the upper edge.
  await expect.poll(() => Math.round(distance())).toBe(0)
})

/** Returns what the page writes into the clipboard. The clipboard itself is shared with the pages of other test files. */
async function copied() {
  // Must be in place before the shortcut, as the copy handler writes during the event.
  const write = vi.spyOn(DataTransfer.prototype, "setData")
  await userEvent.keyboard("{Control>}c{/Control}")
  // Only plain text counts. A second write would be joined with a comma and fail the comparison.
  const texts = write.mock.calls.flatMap(([type, text]) => (type === "text/plain" ? text : []))
  write.mockRestore()
  // Moves the focus out of the viewer, so the next step has to bring it back.
  await page.getByLabelText("提问").click()
  return texts.join()
}

test("selected text is copied completely, even if some of its rows are no longer rendered", async () => {
  const contents = lines(3000)
  const [selected, select] = createSignal<SelectedLineRange | null>(null)
  // Feeds the reported selection back in as selectedLines, as a parent that owns the selection
  // does.
  const onLineSelected = vi.fn(select)
  const { all, scroller } = await show({
    mode: "text",
    file: text(contents),
    enableLineSelection: true,
    get selectedLines() {
      return selected()
    },
    onLineSelected
  })
  await userEvent.click(all('[data-line="2"]')[0]!)
  await userEvent.keyboard("{Control>}a{/Control}")
  expect(await copied()).toBe(contents.trimEnd())

  scroller.scrollTo(0, 0)
  await expect.poll(() => all('[data-line="2"]')).toHaveLength(1)
  await userEvent.click(all('[data-line="2"]')[0]!)
  scroller.scrollTo(0, 24 * 1000)
  await expect.poll(() => all('[data-line="1003"]')).toHaveLength(1)
  await userEvent.click(all('[data-line="1003"]')[0]!, { modifiers: ["Shift"] })
  expect(onLineSelected).toHaveBeenLastCalledWith({ start: 2, end: 1003 })
  expect(await copied()).toBe(contents.split("\n").slice(1, 1003).join("\n"))

  // Scrolls during the drag.
  const wordIn = (line: number) => document.createTreeWalker(all(`[data-line="${line}"]`)[0]!, 4).nextNode()!
  const down = new PointerEvent("pointerdown", { bubbles: true, composed: true })
  // Sent by hand, because the drag has to stay open while the test scrolls. It must be composed to
  // leave the shadow root.
  all('[data-line="1003"]')[0]!.dispatchEvent(down)
  getSelection()?.setBaseAndExtent(wordIn(1003), 1, wordIn(1001), 0)
  scroller.scrollTo(0, 0)
  await expect.poll(() => all('[data-line="3"]')).toHaveLength(1)
  // The drag runs upwards and its starting row is no longer near the view, yet the range must be
  // reported in order, from 3 to 1003.
  getSelection()?.extend(wordIn(3), 0)
  await expect.poll(() => onLineSelected).toHaveBeenLastCalledWith({ start: 3, end: 1003 })
})

test("text that is selected without lines is copied completely, even if some of its rows aren't rendered", async () => {
  const contents = lines(3000).trimEnd()
  const from = (line: number) =>
    contents
      .split("\n")
      .slice(line - 1)
      .join("\n")
  const Panel = (props: ParentProps) => (
    <section aria-label="文件">
      <button>返回</button>
      {props.children}
    </section>
  )
  // Line selection stays off here, so copying has to work from the browser's own selection.
  const { all, scroller } = await show({ mode: "text", file: text(contents) }, Panel)
  const row = (line: number) => all(`[data-line="${line}"]`)[0]!
  copyWithoutTheme(document)

  await userEvent.click(row(2))
  await userEvent.keyboard("{Control>}a{/Control}")
  expect(await copied()).toBe(contents)
  // The button is outside the viewer but in the same section, and selecting all from there must
  // still give the whole file.
  await page.getByRole("button", { name: "返回" }).click()
  await userEvent.keyboard("{Control>}a{/Control}")
  expect(await copied()).toBe(contents)
  // With nothing focused, the selection spans the page. The copy then has other texts around the
  // file, so it is only checked for containing it.
  page.getByLabelText("提问").element().blur()
  getSelection()?.selectAllChildren(document.body)
  expect(await copied()).toContain(contents)

  await userEvent.dblClick(row(2))
  await userEvent.keyboard("{Control>}{Shift>}{End}{/Shift}{/Control}")
  expect(await copied()).toBe(from(2))

  scroller.scrollTo(0, 0)
  await expect.poll(() => row(2)).toBeDefined()
  await userEvent.dblClick(row(2), { position: { x: 5, y: 5 } })
  // Read before scrolling, since the row that holds the word is then removed.
  const word = getSelection()?.toString()
  scroller.scrollTo(0, 24 * 2000)
  await expect.poll(() => row(2)).toBeUndefined()
  expect(await copied()).toBe(word)
})

test("a right click on selected text selects it again for the context menu, although a comment has taken the focus", async () => {
  const [selected, select] = createSignal<SelectedLineRange | null>(null)
  const { all } = await show({
    mode: "diff",
    before: text("旧稿\n"),
    after: text(lines(9)),
    enableLineSelection: true,
    get selectedLines() {
      return selected()
    },
    onLineSelected: select,
    // Takes the focus as a comment field would, which empties the browser's selection while the
    // lines stay selected.
    onLineSelectionEnd: () => page.getByLabelText("提问").element().focus()
  })
  const row = (line: number) => all(`[data-line="${line}"][data-line-type="change-addition"]`)[0]!
  await userEvent.dragAndDrop(row(2), row(4), { sourcePosition: { x: 30, y: 5 }, targetPosition: { x: 30, y: 5 } })
  await expect.element(page.getByLabelText("提问")).toHaveFocus()
  expect(getSelection()?.toString()).toBe("")
  await userEvent.click(row(7), { button: "right" })
  expect(getSelection()?.toString()).not.toContain("第 3 行")
  await userEvent.click(row(3), { button: "right" })
  expect(getSelection()?.toString()).toContain("第 3 行")

  await userEvent.click(row(7))
  await userEvent.keyboard("{Control>}a{/Control}")
  await userEvent.click(row(3), { button: "right" })
  // After selecting all, the right click restores both sides, from the deleted line to the last
  // added one. [^] also matches newlines.
  expect(getSelection()?.toString()).toMatch(/旧稿[^]*第 9 行/)
})

test("both texts of a long change are copied completely", async () => {
  const { all, scroller } = await show({ mode: "diff", before: text("旧\n"), after: text(lines(2000)) })
  // The first row numbered 1 is the deleted line, as the unified layout puts it above the added
  // ones. The copy therefore starts with "旧".
  await userEvent.click(all('[data-line="1"]')[0]!)
  scroller.scrollTo(0, 24 * 1000)
  await expect.poll(() => all('[data-line="1003"]')).toHaveLength(1)
  await userEvent.click(all('[data-line="1003"]')[0]!, { modifiers: ["Shift"] })
  expect(await copied()).toBe(`旧\n${lines(1003).trimEnd()}`)
})

test("a change at the end of a long paragraph is shown with its words marked", async () => {
  // Each paragraph has about 2530 characters, which stays below the limit of 3000 for comparing
  // words within a line.
  const paragraph = (end: string) => text(`${"The law is given as a fact. ".repeat(90)}It is a ${end}.\n`)
  const { all } = await show({ mode: "diff", before: paragraph("feeling"), after: paragraph("deed") })
  await expect.poll(() => all("[data-diff-span]").map((span) => span.textContent)).toEqual(["feeling", "deed"])
})

test("new contents and annotations are shown, and the focus stays where it is", async () => {
  const [contents, setContents] = createSignal("甲\n")
  // The same element is returned for every drawing, so the test can tell whether it stays in the
  // page and keeps its focus.
  const field = document.createElement("input")
  const [notes, setNotes] = createSignal([{ lineNumber: 1, metadata: "" }])
  const { all, onRendered } = await show({
    mode: "text",
    get file() {
      return text(contents())
    },
    get annotations() {
      return notes()
    },
    renderAnnotation: () => field
  })
  await expect.element(page.elementLocator(field)).toBeVisible()
  field.focus()
  setContents("乙\n")
  await expect.poll(() => all("[data-line]")[0]?.textContent).toBe("乙")
  expect(document.activeElement).toBe(field)
  // An empty list must remove the field, though no new content is drawn.
  setNotes([])
  await expect.poll(() => field.isConnected).toBe(false)
  // Once for the first contents and once for the new ones. Removing the annotation redraws without
  // counting.
  await expect.poll(() => onRendered).toHaveBeenCalledTimes(2)
})

test("LaTeX is highlighted", async () => {
  const { all } = await show({ mode: "diff", before: text(""), after: text("见~\\cite{a}\n") })
  // Polled, because the rows appear before their colors.
  await expect.poll(() => all('[style*="--qv-code-command"]').length).toBeGreaterThan(0)
})

test("a file without a matching grammar is shown as plain text", async () => {
  const { all } = await show({ mode: "diff", fileDiff: fileDiffFromPatch("a.zig", "@@ -1 +1 @@\n-甲 1\n+甲 2\n") })
  // Even without a grammar the changed words are marked, and the common "甲" isn't.
  await expect.poll(() => all("[data-diff-span]").map((span) => span.textContent)).toEqual(["1", "2"])
})

/**
 * The type has capitals and a parameter on purpose: the last test expects a plain image/gif in the
 * address of the picture.
 */
const pixel = {
  type: "binary",
  encoding: "base64",
  mimeType: "image/GIF; x=1",
  content: "R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw=="
} as const

// In order: a deleted file whose reader would still succeed, no content and no reader, content
// that doesn't load as a picture, a reader that fails, and a binary file of a kind without a
// preview.
test.for([
  [{ path: "图.gif", deleted: true, readFile: () => Promise.resolve(pixel) }, "图片已删除"],
  [{ path: "图.gif" }, "无法预览此图片"],
  [{ path: "图.gif", current: { ...pixel, content: "AAAA" } }, "无法加载图片。"],
  [{ path: "访谈.m4a", readFile: () => Promise.reject(new Error("gone")) }, "无法加载音频。"],
  [{ path: "数据/面板.dta", current: { type: "binary", content: "" } }, "数据/面板.dta 是二进制文件"]
] as const)("a file that can't be shown gives the reason: %j", async ([media, notice]) => {
  await mount(() => <File mode="text" file={text("")} media={media} />)
  await expect.element(page.getByText(notice, { exact: false })).toBeVisible()
})

test("an SVG is shown below its source, on white also in the dark theme, and a sound can be played", async () => {
  document.documentElement.style.colorScheme = "dark"
  // The style sits on the shared root element, so it is removed even if the test fails.
  onTestFinished(() => void document.documentElement.style.removeProperty("color-scheme"))
  const svg = '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"><text>图</text></svg>'
  const drawing = { type: "text", mimeType: "image/svg+xml", content: svg } as const
  const sound = "data:audio/wav;base64,UklGRiYAAABXQVZFZm10IBAAAAABAAEAQB8AAIA+AAACABAAZGF0YQIAAAAAAA=="
  const onLoad = vi.fn()
  await mount(() => <File mode="text" media={{ path: "访谈.wav", current: sound, onLoad }} />)
  const { all } = await show({
    mode: "text",
    file: { name: "图.svg", contents: svg },
    media: { path: "图.svg", current: drawing, onLoad }
  })
  // Both viewers share the callback, so two calls mean that the sound and the drawing have each
  // loaded.
  await expect.poll(() => onLoad).toHaveBeenCalledTimes(2)
  expect(all("[data-line]")[0]?.textContent).toBe(svg)
  expect(getComputedStyle(page.getByAltText("图.svg").element()).backgroundColor).toBe("rgb(255, 255, 255)")
})

test("a picture that is loaded late doesn't replace that of the current file", async () => {
  const [path, setPath] = createSignal("旧.gif")
  // Keeps the first read open until the second file is shown, which forces the answers to arrive
  // in the wrong order.
  const late = Promise.withResolvers<string>()
  const readFile = vi.fn(async (name: string) => (name === "旧.gif" ? late.promise : pixel))
  await mount(() => <File mode="diff" media={{ path: path(), readFile }} />)
  await expect.poll(() => readFile).toHaveBeenCalled()
  setPath("新.gif")
  await expect.element(page.getByAltText("新.gif")).toBeVisible()
  late.resolve("data:image/png;base64,")
  // Gives the late answer a frame in which it could replace the picture, so that the check below
  // can notice it.
  await new Promise(requestAnimationFrame)
  expect(page.getByAltText("新.gif").element().getAttribute("src")).toContain("data:image/gif;base64,R0lG")
})
