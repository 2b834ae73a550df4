// Unsent text in the classic design, in the real window.

import { randomUUID } from "node:crypto"
import { expect, test } from "vitest"
import { storeName } from "#common/page-store/store-name.ts"
import { ask } from "#test/app/shell/bridge.ts"
import { switchDesign } from "#test/design.ts"
import { type Desk, openDesk } from "#test/desk.ts"

/**
 * Finds a conversation or draft in the list by part of its title.
 */
const rowOf = ({ page }: Desk, title: string) =>
  page.getByRole("navigation", { name: "对话列表" }).getByRole("link", { name: title })

/**
 * Prepares two conversations, one in a managed folder without a project and one in the desk's own
 * project. Waiting for the first row makes sure that the list is loaded. The caller owns the desk
 * and has to dispose of it.
 */
async function openClassic() {
  const desk = await openDesk({ upgraded: true })
  const directory = await ask(desk.page, "quorvel.managedWorkspace.ensure", randomUUID())
  await desk.client.session.create({ directory, title: "随便问问" })
  await desk.client.session.create({ title: "回复审稿人" })
  await switchDesign(desk, "classic")
  await rowOf(desk, "随便问问").waitFor()
  return desk
}

test("what was begun in the classic design is listed as a draft, also after a restart and in the new design", async () => {
  await using desk = await openClassic()
  // The keys are the names of the buttons that begin a draft, without and with a project; the
  // values are what is typed.
  const drafts = { 新建无项目对话: "方差分析该怎么写", "在“Quorvel”中新建对话": "请润色摘要" }
  for (const [start, text] of Object.entries(drafts)) {
    await desk.page.getByRole("button", { name: start }).click()
    // The editor must be empty first, or the text could still land in the draft that was open
    // before.
    await expect.poll(() => desk.editor.innerText()).not.toMatch(/\S/)
    await desk.editor.fill(text)
    await rowOf(desk, text).waitFor()
  }

  await desk.restart()
  // The draft that was written last is open again after the restart.
  await expect.poll(() => desk.editor.innerText()).toContain("请润色摘要")
  for (const design of ["classic", "workbench"] as const) {
    await switchDesign(desk, design)
    for (const text of Object.values(drafts)) {
      await rowOf(desk, text).click()
      await expect.poll(() => desk.editor.innerText()).toContain(text)
    }
  }
  // The blank draft of the start has left no tab behind.
  expect(await desk.page.locator('[data-slot="tab-title"]').count()).toBe(2)
  expect(desk.app.errors).toEqual([])
})

test("the panel of a project lists its drafts too, and a draft that was sent leaves no tab", async () => {
  await using desk = await openClassic()
  const { page, editor, model } = desk
  await page.getByRole("button", { name: "在“Quorvel”中新建对话" }).click()
  await editor.fill("请润色摘要")
  // Leaves the draft for another conversation, so that opening it from the panel has to bring its
  // text back.
  await rowOf(desk, "回复审稿人").click()
  await page.locator("main").getByText("回复审稿人").waitFor()
  // Wide enough for the panel to stay open.
  await desk.app.resize(1400, 860)
  await page.getByRole("button", { name: "显示或隐藏侧边栏" }).click()
  const panel = page.locator('[data-component="classic-panel"]')
  await panel.getByRole("link", { name: "请润色摘要" }).click()
  await expect.poll(() => editor.innerText()).toContain("请润色摘要")

  model.say("润色好了")
  await editor.click()
  await page.keyboard.press("Enter")
  await page.getByText("润色好了").waitFor()
  // Sending turns the draft into a conversation, so the panel must no longer mark anything as a
  // draft.
  await expect.poll(() => panel.getByText("草稿").count()).toBe(0)
  await switchDesign(desk, "workbench")
  await page.getByText("润色好了").waitFor()
  // Only the tab of the sent conversation is left.
  expect(await page.locator('[data-slot="tab-title"]').count()).toBe(1)
})

test("texts that an earlier version has stored with their directories become drafts", async () => {
  await using desk = await openClassic()
  const directories = [await ask(desk.page, "quorvel.managedWorkspace.ensure", randomUUID()), desk.project]
  for (const [index, directory] of directories.entries()) {
    // The prompt covers its whole text: 第1个问题 has five characters, so it runs from 0 to 5.
    const content = `第${index + 1}个问题`
    const prompt = [{ type: "text", content, start: 0, end: content.length }]
    await ask(desk.page, "draftSet", `${storeName("workspace", "local", directory)}:prompt`, JSON.stringify({ prompt }))
  }
  // With the store of the server emptied, what is listed after the restart has to come from the
  // texts stored for each directory.
  await ask(desk.page, "storeClear", storeName("server", "local"))
  await desk.restart()
  for (const text of ["第1个问题", "第2个问题"]) {
    await rowOf(desk, text).click()
    await expect.poll(() => desk.editor.innerText()).toContain(text)
  }
  // Another restart must not convert the same texts again: two rows, not four.
  await desk.restart()
  await expect.poll(() => rowOf(desk, "个问题").count()).toBe(2)
})
