// The same work on the thesis without a mouse. Every key is pressed where the focus really is.

import type { Locator, Page } from "playwright-core"
import { expect } from "vitest"
import { pressUntilFocused } from "#test/app/day/keyboard.ts"
import {
  BROKEN,
  closeWindow,
  expectExported,
  expectMarked,
  packThesis,
  partsOf,
  scriptRepair,
  slow,
  THRESHOLD,
  typeTogether
} from "#test/app/day/thesis.ts"
import type { Desk } from "#test/desk.ts"

export async function writeThesisByKeyboard(desk: Desk) {
  const { app, page } = desk
  const { canvas, source, pdf, button } = partsOf(page)
  const [keys, dialogKeys] = [page.keyboard, app.frame.keyboard]
  await keys.press("Control+t")
  await desk.editor.and(page.locator(":focus")).waitFor()
  await keys.press("Control+p")
  await page.getByRole("combobox").and(page.locator(":focus")).waitFor()
  await keys.insertText("我的文档")
  await page.getByRole("option", { name: "我的文档" }).waitFor()
  await keys.press("Enter")
  await enter(page.getByRole("button", { name: "导入", exact: true }))
  await enter(page.getByRole("menuitem", { name: "导入文件…" }), "ArrowDown")
  await pressUntilFocused(app.frame, app.frame.getByLabel("位置"), "Shift+Tab")
  await dialogKeys.press("Control+a")
  await dialogKeys.insertText(await packThesis(desk))
  await dialogKeys.press("Enter")
  await source.getByText("ctexbook").waitFor(slow)
  // An opened project has the cursor in its text. There Tab indents the line, unless Escape was pressed before.
  await source.and(page.locator(":focus")).waitFor()
  await keys.press("Escape")
  await enter(button("编译"), "Shift+Tab")
  await button("查看 PDF").waitFor(slow)
  await enter(button("查看 PDF"), "Shift+Tab")
  await pdf.and(page.locator(":focus")).getByText("林晓岚").waitFor(slow)
  await openChapter(page)
  await goTo(page, "距离阈值")
  await keys.press("Escape")
  await enter(button("定位到 PDF"), "Shift+Tab")
  await expectMarked(page, "距离阈值")
  await enter(pdf)
  await source.and(page.locator(":focus")).waitFor(slow)
  expect(await source.locator(".cm-activeLine").textContent()).toBe(THRESHOLD)

  await keys.press("End")
  await keys.insertText(BROKEN)
  await keys.press("Control+s")
  await canvas.getByText("1 处错误").waitFor(slow)
  await scriptRepair(desk)
  await keys.press("Escape")
  // In a small window, the LaTeX panel replaces the conversation. Sending something to the assistant shows it again.
  const conversation = page.getByRole("button", { name: "对话栏", exact: true })
  await enter(conversation, "Shift+Tab")
  await keys.press("Control+l")
  await desk.editor.and(page.locator(":focus")).waitFor()
  await enter(conversation)
  await enter(button("让助手修复"))
  // What is typed while the request is being sent, and its conversation created, belongs in the message box.
  await keys.type("Thanks")
  await desk.editor.and(page.locator(":focus")).getByText("Thanks", { exact: true }).waitFor()
  await enter(canvas.getByRole("button", { name: "3 条修改建议" }))
  const proposals = canvas.locator('[data-slot="review-list"] li')
  for (const [left, decision] of [
    [2, "接受"],
    [1, "接受"],
    [0, "拒绝"]
  ] as const) {
    await enter(proposals.first().getByRole("button", { name: decision }), "Shift+Tab")
    await expect.poll(() => proposals.count(), slow).toBe(left)
  }
  await button("编译").waitFor(slow)
  await canvas.getByText("1 处错误").waitFor({ state: "detached", ...slow })

  const row = page.locator("li, [data-slot]").filter({ has: page.locator('a[data-slot="item"][aria-current="page"]') })
  await enter(page.getByRole("button", { name: "展开侧栏" }), "Shift+Tab")
  await enter(row.last().getByRole("button", { name: "对话操作" }))
  await open(page.getByRole("menuitem", { name: "打开方式" }))
  await enter(page.getByRole("menuitem", { name: "新窗口" }), "ArrowDown")
  const second = await app.windowAt(1)
  // The new window opens the documents of its conversation.
  await partsOf(second).source.getByText("空间权重矩阵").waitFor(slow)
  await goTo(second, "距离阈值")
  await goTo(page, "平方倒数")
  await typeTogether(page, second)

  await keys.press("Escape")
  await enter(button("更多"), "Shift+Tab")
  await open(page.getByRole("menuitem", { name: "下载" }))
  await enter(page.getByRole("menuitem", { name: "项目源码（ZIP）" }), "ArrowDown")
  await pressUntilFocused(app.frame, app.frame.getByLabel("名称"))
  await dialogKeys.press("Control+a")
  await dialogKeys.insertText("终稿.zip")
  await dialogKeys.press("Enter")
  await expectExported(desk)
  await closeWindow(second)
}

async function enter(target: Locator, key?: string) {
  await pressUntilFocused(target.page(), target, key)
  await target.page().keyboard.press("Enter")
}

async function open(submenu: Locator) {
  await pressUntilFocused(submenu.page(), submenu, "ArrowDown")
  await submenu.page().keyboard.press("ArrowRight")
}

async function openChapter(page: Page) {
  const { source, row, button } = partsOf(page)
  await source.waitFor(slow)
  // The split view of source and PDF has hidden the list of files.
  await enter(button("展开目录"))
  await pressUntilFocused(page, row("论文.tex"))
  await pressUntilFocused(page, row("章节"), "ArrowUp")
  await page.keyboard.press("ArrowRight")
  await enter(row("第二章"), "ArrowDown")
  await source.getByText("空间权重矩阵").waitFor(slow)
}

/** Moves the cursor to the text with the editor's search. */
async function goTo(page: Page, text: string) {
  const { source } = partsOf(page)
  await pressUntilFocused(page, source, "Shift+Tab")
  await page.keyboard.press("Control+f")
  await page.keyboard.press("Control+a")
  await page.keyboard.insertText(text)
  await page.keyboard.press("Enter")
  await page.keyboard.press("Escape")
  await source.locator(".cm-activeLine").getByText(text).waitFor()
}
