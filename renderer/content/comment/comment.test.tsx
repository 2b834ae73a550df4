/*
 * Runs the comment controller inside the diff viewer in a browser and drives it with pointer and
 * keys. Each test calls show, which mounts two versions of a text with fresh comment state and
 * keeps the saved comments in a signal. The controller's callbacks change that signal, so a test
 * acts on the page and then reads comments() to see what was saved. Rows and line numbers lie in a
 * shadow root and are reached through the helpers show returns, while the editor and menus are
 * found by role and name.
 */
import { createSignal } from "solid-js"
import { expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import type { LineComment } from "#renderer/content/comment/annotations.ts"
import { createLineCommentController } from "#renderer/content/comment/comment-controller.tsx"
import { createLineCommentState } from "#renderer/content/comment/comment-state.ts"
import { quoteLines } from "#renderer/content/comment/quote.ts"
import type { LinePlace } from "#renderer/content/file/props.ts"
import Viewer from "#renderer/content/file/viewer.tsx"
import { mount } from "#renderer/test/platform.tsx"
import "#renderer/style.css"

const before = Array.from({ length: 2000 }, (_, index) => `第 ${index + 1} 段\n`).join("")
const after = before.replace("第 3 段", "改过的段落").replace("第 1990 段", "改过的结尾")
const editor = () => page.getByRole("textbox", { name: "添加批注" })

async function show(saved: LineComment[] = [], lines = 2000) {
  const [comments, setComments] = createSignal(saved)
  const [wanted, want] = createSignal<LinePlace>()
  const onRendered = vi.fn()
  const { container } = await mount(() => {
    const viewer = createLineCommentController({
      state: createLineCommentState(),
      comments,
      async mention(query) {
        // The delay leaves a time in which the paths for a query are still loading, which the test
        // of an early Enter depends on.
        await new Promise((answered) => setTimeout(answered, 50))
        return [`章节/${query}一.tex`, `章节/${query}二.tex`]
      },
      quote: (range) => quoteLines(after.split("\n"), range),
      // The id comes from the count before the addition, so the first comment saved into an empty
      // list is "c0".
      onSubmit: ({ comment, selection }) =>
        setComments((all) => [...all, { id: `c${all.length}`, comment, selection }]),
      onUpdate: (next) => setComments((all) => all.map((one) => (one.id === next.id ? next : one))),
      onDelete: ({ id }) => setComments((all) => all.filter((one) => one.id !== id))
    })
    const file = (text: string) => ({
      name: "a.md",
      contents: text
        .split(/(?<=\n)/)
        .slice(0, lines)
        .join("")
    })
    const texts = { before: file(before), after: file(after) }
    return (
      <div style={{ height: "400px", overflow: "auto" }}>
        <Viewer mode="diff" {...texts} {...viewer} wantedLine={wanted()} onRendered={onRendered} />
      </div>
    )
  })
  // The shadow root and its rows are read with non-null assertions below, so the first rendering
  // must be over by then.
  await expect.poll(() => onRendered).toHaveBeenCalled()
  const shadow = container.querySelector("diffs-container")!.shadowRoot!
  const number = (line: number) => page.elementLocator(shadow.querySelector(`[data-column-number="${line}"]`)!)
  const row = (line: number) => shadow.querySelector(`[data-line="${line}"]`)!
  return { comments, want, number, row }
}

test("a comment can be written, moved, given a file mention, edited and deleted", async () => {
  const { comments, number } = await show()
  // The button disappears if the text is drawn anew after the pointer has come.
  await vi.waitFor(async () => {
    await page.getByText("第 2 段", { exact: true }).hover()
    // The short timeout makes a click on a vanished button fail quickly, so that waitFor can hover
    // and click again within its 20 seconds.
    await page.getByRole("button", { name: "添加批注" }).click({ timeout: 1000 })
  }, 20_000)
  await expect.element(editor()).toHaveFocus()
  // Enter in an empty editor submits nothing and adds no line break, so the text begins with the
  // space typed after it.
  await userEvent.keyboard("{Enter} 参照@方法")
  await expect.element(page.getByRole("option").first()).toHaveTextContent("方法一.tex章节/")
  await userEvent.keyboard("{ArrowDown}{Enter}")
  await expect.element(editor()).toHaveValue(" 参照@章节/方法二.tex ")

  await number(5).click()
  await expect.element(page.getByText("第 5 行")).toBeVisible()
  await expect.element(editor()).toHaveFocus()
  // While an input method is composing, Enter and Escape belong to it, so these events must
  // neither submit nor cancel the draft.
  for (const key of ["Enter", "Escape"])
    editor()
      .element()
      .dispatchEvent(new KeyboardEvent("keydown", { key, isComposing: true, bubbles: true }))
  // Shift+Enter breaks the line and a plain Enter submits. Trimming removes the space at the
  // start, but the one after the mention stays, as it stands before the line break.
  await userEvent.keyboard("{Shift>}{Enter}{/Shift}重写{Enter}")
  expect(comments()).toMatchObject([{ comment: "参照@章节/方法二.tex \n重写", selection: { start: 5, end: 5 } }])

  async function choose(name: string) {
    await page.getByRole("button", { name: "更多选项" }).click()
    await page.getByRole("menuitem", { name }).click()
  }
  await choose("编辑")
  await expect.element(editor()).toHaveFocus()
  // The first Escape moves the focus to Cancel because the text has changed, the second returns it
  // to the field, and the third goes to Cancel again. The Enter below then presses Cancel and
  // discards the edit.
  await userEvent.keyboard("不要了{Escape}{Escape}真的{Escape}")
  await expect.element(editor()).toHaveValue(expect.stringContaining("不要了真的"))
  await userEvent.keyboard("{Enter}")
  await expect.element(editor()).not.toBeInTheDocument()
  expect(comments()[0]?.comment).not.toContain("不要了")
  await choose("编辑")
  await editor().fill("删去这句")
  // A new draft would begin empty here, as no new comment was being written. The kept text shows
  // that choosing a line doesn't end the editing of a saved comment.
  await number(2).click()
  await expect.element(editor()).toHaveValue("删去这句")
  await page.getByRole("button", { name: "保存" }).click()
  await expect.element(page.getByText("删去这句")).toBeVisible()
  await choose("删除")
  await expect.poll(comments).toEqual([])
})

test("text that is selected by dragging is copied as it was selected, though the editor takes the focus", async () => {
  const { row } = await show()
  // Takes the first text node of a row, because the offsets of a selection count characters only
  // within a text node.
  const wordIn = (line: number) => document.createTreeWalker(row(line), NodeFilter.SHOW_TEXT).nextNode()!
  row(4).dispatchEvent(new PointerEvent("pointerdown", { bubbles: true, composed: true }))
  // Offset 2 in "第 4 段" leaves "4 段", and offset 3 in "第 6 段" ends after "第 6", so both outer
  // lines are selected in part.
  getSelection()?.setBaseAndExtent(wordIn(4), 2, wordIn(6), 3)
  dispatchEvent(new PointerEvent("pointerup"))
  await expect.element(editor()).toHaveFocus()
  await expect.element(page.getByText("第 4–6 行")).toBeVisible()
  // The editor has the focus by now, so the dragged text is read from the registered highlight,
  // whose ranges turn into their text.
  const marked = () => [...(CSS.highlights.get("kestrune-selected-text") ?? [])].map(String)
  await expect.poll(marked).toEqual(["4 段", "第 5 段", "第 6"])
  await userEvent.keyboard("{Control>}c{/Control}{Control>}v{/Control}")
  await expect.element(editor()).toHaveValue("4 段\n第 5 段\n第 6")
  // With the text deleted, Escape finds nothing to lose and cancels at once, which must also clear
  // the highlight.
  await userEvent.keyboard("{Control>}a{/Control}{Delete}{Escape}")
  await expect.poll(marked).toEqual([])
})

test("the button for a comment leaves the first letter of its line to a selection that begins there", async () => {
  const { row } = await show()
  const button = () => document.querySelector('[data-component="line-comment-add"]')?.getBoundingClientRect()
  // The lines may still move away from below the pointer.
  await expect.poll(() => userEvent.hover(row(4)).then(() => button()?.width)).toBeGreaterThan(0)
  // In a file without changes, the text begins 7.8 px after the column of numbers.
  expect(button()!.right - row(4).getBoundingClientRect().left).toBeLessThan(7.8)
})

test("Enter pressed before the files of the last word are loaded chooses the first of them", async () => {
  const { comments, number } = await show()
  await number(2).click()
  await expect.element(editor()).toHaveFocus()
  await userEvent.keyboard("@方")
  await expect.element(page.getByRole("option").first()).toBeVisible()
  // The new letter starts another load, and Enter comes before its answer. The path must match
  // "方法" rather than the earlier "方", and the Enter must not submit the comment.
  await userEvent.keyboard("法{Enter}")
  await expect.element(editor()).toHaveValue("@章节/方法一.tex ")
  expect(comments()).toEqual([])
})

test("the keyboard alone selects lines, comments on them and goes on, and no text shifts sideways", async () => {
  // Nine lines give the rows 1, 2, old 3, new 3, 4 and so on, few enough to count key presses.
  const { comments, number } = await show([], 9)
  const width = () => number(5).element().getBoundingClientRect().width
  const widthBefore = width()
  const viewer = page.getByRole("group", { name: "用 ↑ ↓ 选择行，按 Enter 添加批注" })
  viewer.element().focus()
  await userEvent.keyboard("{ArrowDown}{ArrowDown}{ArrowDown}{Shift>}{ArrowDown}{ArrowUp}{ArrowUp}{/Shift}{Enter}")
  await expect.element(editor()).toHaveFocus()
  expect(width()).toBe(widthBefore)
  await userEvent.keyboard("合并{Enter}")
  await expect.element(viewer).toHaveFocus()
  await userEvent.keyboard("{ArrowDown}{ArrowDown}{ArrowDown}{Enter}")
  await expect.element(editor()).toHaveFocus()
  await expect.element(page.getByText("第 4 行")).toBeVisible()
  await userEvent.keyboard("{Escape}")
  await expect.element(viewer).toHaveFocus()
  // The third row is the old text of line 3.
  expect(comments()).toEqual([
    { id: "c0", comment: "合并", selection: { start: 2, end: 3, side: "additions", endSide: "deletions" } }
  ])
  // Tab reaches the menu button of the saved comment. One step down from "编辑" is "删除", and after
  // deletion the viewer has the focus again.
  await userEvent.keyboard("{Tab}{Enter}")
  await expect.element(page.getByRole("menuitem", { name: "编辑" })).toHaveFocus()
  await userEvent.keyboard("{ArrowDown}{Enter}")
  await expect.element(viewer).toHaveFocus()
  expect(comments()).toEqual([])
})

test("folded lines with comments are expanded, and a requested comment is scrolled into view", async () => {
  const on = (line: number): LineComment => ({
    id: `c${line}`,
    comment: `批注 ${line}`,
    selection: { start: line, end: line }
  })
  const { want } = await show([on(10), on(900)])
  await expect.element(page.getByText("批注 10")).toBeInViewport()
  want({ lineNumber: 900 })
  await expect.element(page.getByText("批注 900")).toBeInViewport()
})
