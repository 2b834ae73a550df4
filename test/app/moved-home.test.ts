// The user's data on a computer where she has another name.

import { globSync, renameSync, rmSync } from "node:fs"
import { dirname } from "node:path"
import { expect, onTestFinished, test } from "vitest"
import { openDesk } from "#test/desk.ts"
import { scriptedConfig } from "#test/server.ts"
import { openWindow } from "#test/window.ts"

/**
 * The path is relative, so the conversation's folder decides where the file lands. The test relies
 * on this to tell the folders apart.
 */
const write = (filePath: string) => ({ call: "write", with: { filePath, content: "绿地" } })

test("after a move to another home folder, conversations and drafts without a project go on in their folders", async () => {
  await using desk = await openDesk()
  const { page, model } = desk
  await page.locator("main").getByRole("button", { name: "Quorvel" }).click()
  await page.getByRole("menuitemradio", { name: "不使用项目" }).click()
  await page.locator("main").getByRole("button", { name: "不使用项目" }).waitFor()
  model.say(write("笔记.md"), "已写好")
  await desk.send("写一份笔记")
  await page.locator("main").getByText("已写好").waitFor()
  await page.getByRole("button", { name: "新建无项目对话" }).click()
  await page.locator("main").getByText("不使用项目").waitFor()
  await desk.editor.click()
  await page.keyboard.insertText("没发出的问题")
  // The draft's text in the tab's title shows that the application has taken it in; only then is
  // the window closed.
  await page.locator('[data-slot="tab-title"]', { hasText: "没发出的问题" }).waitFor()
  await desk.app.close()

  const home = `${desk.home}-王`
  // The application must be closed by now, since it would otherwise go on using the old path.
  renameSync(desk.home, home)
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 10 }))
  // The scripted model belongs to the first desk and keeps its address, so the new window is
  // configured to use the same one.
  const env = { KESTRUNE_CONFIG_CONTENT: JSON.stringify(scriptedConfig(model.url)) }
  await using app = await openWindow({ home, env })
  const editor = app.page.locator('main [role="textbox"][contenteditable]')
  model.say(write("答.md"), "已回答")
  // The draft is sent just as it was restored; nothing is typed again.
  await editor.getByText("没发出的问题").click()
  await app.page.keyboard.press("Enter")
  await app.page.locator("main").getByText("已回答").waitFor()

  await app.page.locator('[data-slot="tab-title"]').first().click()
  await app.page.locator("main").getByText("已写好").waitFor()
  model.say(write("续.md"), "接着写好了")
  await editor.click()
  await app.page.keyboard.insertText("继续")
  await app.page.keyboard.press("Enter")
  await app.page.locator("main").getByText("接着写好了").waitFor()
  expect(await app.page.getByText("找不到文件夹").count()).toBe(0)
  // Searches below the new home only. If a file had been written to the old path, the list would
  // be empty and dirname would throw.
  const folderOf = (name: string) => dirname(globSync(`${home}/user-data/agent-accounts/*/workspaces/*/${name}`)[0]!)
  // The continued conversation must write beside its earlier file, while the draft, a conversation
  // of its own, must have a separate folder.
  expect(folderOf("续.md")).toBe(folderOf("笔记.md"))
  expect(folderOf("答.md")).not.toBe(folderOf("笔记.md"))
})
