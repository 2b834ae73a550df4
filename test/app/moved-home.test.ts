// The user's data on a computer where she has another name.

import { existsSync, readdirSync, renameSync } from "node:fs"
import { join } from "node:path"
import { expect, onTestFinished, test } from "vitest"
import { openDesk } from "#test/desk.ts"
import { scriptedConfig } from "#test/server.ts"
import { openWindow } from "#test/window.ts"

test("a conversation without a project goes on in its folder after a move to another home folder", async () => {
  await using desk = await openDesk()
  await desk.page.locator("main").getByRole("button", { name: "Quorvel" }).click()
  await desk.page.getByRole("menuitemradio", { name: "不使用项目" }).click()
  await desk.page.locator("main").getByRole("button", { name: "不使用项目" }).waitFor()
  desk.model.say({ call: "write", with: { filePath: "笔记.md", content: "绿地" } }, "已写好")
  await desk.send("写一份笔记")
  await desk.page.locator("main").getByText("已写好").waitFor()
  await desk.app.close()
  const workspaces = join(desk.storage().root, "workspaces")
  const folder = readdirSync(workspaces).find((name) => existsSync(join(workspaces, name, "笔记.md")))!

  const home = `${desk.home}-王`
  renameSync(desk.home, home)
  onTestFinished(() => renameSync(home, desk.home))
  const env = { KESTRUNE_CONFIG_CONTENT: JSON.stringify(scriptedConfig(desk.model.url)) }
  await using app = await openWindow({ home, env })
  await app.page.locator("main").getByText("已写好").waitFor()
  desk.model.say({ call: "write", with: { filePath: "续.md", content: "热岛" } }, "接着写好了")
  await app.page.locator('main [role="textbox"][contenteditable]').click()
  await app.page.keyboard.insertText("继续")
  await app.page.keyboard.press("Enter")
  await app.page.locator("main").getByText("接着写好了").waitFor()
  expect(readdirSync(join(workspaces.replace(desk.home, home), folder)).sort()).toEqual(["笔记.md", "续.md"].sort())
})
