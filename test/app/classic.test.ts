// The classic design, in the real window.

import { join } from "node:path"
import { expect, test } from "vitest"
import { switchDesign } from "#test/design.ts"
import { type Desk, type Files, openDesk } from "#test/desk.ts"
import { sh } from "#test/repository.ts"

const PIXEL = "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPhfDwAChwGA60e6kgAAAABJRU5ErkJggg=="

async function openClassic(files: Files) {
  const config = { permission: { bash: "ask" } } as const
  const desk = await openDesk({ files, config, switches: ["--force-prefers-reduced-motion"] })
  await desk.editor.waitFor()
  sh(desk.project, "git init -qb main && git add . && git commit -qm 初稿")
  await desk.client.instance.dispose()
  await desk.app.resize(1400, 860)
  await switchDesign(desk, "classic")
  // Wait until the editor has taken the focus, because that closes open menus.
  await desk.editor.waitFor()
  return desk
}

/** Creates a workspace, and returns its folder once its files are there. */
async function createWorkspace({ page, client }: Desk) {
  await page.getByRole("button", { name: "显示或隐藏侧边栏" }).click()
  // Wait until the classic sidebar has replaced the list of conversations.
  await page.getByRole("button", { name: "展开侧栏" }).waitFor()
  await page.locator('[data-action="project-menu"]').click()
  await page.getByRole("menuitem", { name: "使用工作区" }).click()
  await page.getByRole("button", { name: "新建工作区" }).click()
  await expect.poll(async () => (await client.worktree.list()).data).toHaveLength(1)
  const [directory] = (await client.worktree.list()).data
  await expect.poll(() => sh(directory!, "ls")).toBe("引言.md\n")
  return directory!
}

async function openWorkspaceDialog({ page }: Desk, change: string) {
  await page.locator('[data-component="workspace-group"] [data-slot="head"]').nth(1).hover()
  await page.locator('[data-action="workspace-menu"]').nth(1).click()
  await page.getByRole("menuitem", { name: change }).click()
  return page.getByRole("dialog")
}

test("deleting a workspace with a commit of its own shows a warning, and resetting one archives all its conversations", async () => {
  await using desk = await openClassic({ "引言.md": "# 引言" })
  const { page, client } = desk
  const directory = await createWorkspace(desk)
  for (let count = 0; count < 130; count++) await client.session.create({ directory })
  await page.keyboard.press("Control+`")
  const terminals = async () => (await client.pty.list({ directory })).data.length
  await expect.poll(terminals).toBe(1)

  const deletion = await openWorkspaceDialog(desk, "删除")
  await deletion.getByText("没有自己的改动").waitFor()
  const before = sh(directory, "echo 1 > 数据.csv; git add .; git commit -qm 数据; git log --oneline")
  await deletion.getByRole("button", { name: "删除工作区" }).click()
  await deletion.getByText("这里有别处没有的改动").waitFor()
  await deletion.getByRole("button", { name: "取消" }).click()
  expect(sh(directory, "git log --oneline")).toBe(before)

  const reset = await openWorkspaceDialog(desk, "重置")
  await reset.getByText("130 个对话会归档").waitFor()
  await reset.getByRole("button", { name: "重置工作区" }).click()
  await page.getByText("工作区已重置").waitFor()
  expect(sh(directory, "ls")).toBe("引言.md\n")
  const sessions = (await client.session.list({ directory, limit: 500 })).data
  expect([sessions.length, sessions.filter(({ time }) => time.archived).length]).toEqual([130, 130])
  await expect.poll(terminals).toBe(0)
  await expect.poll(() => page.locator("#terminal-panel").getByRole("tab").count()).toBe(0)

  sh(desk.project, "git switch -qc 草稿")
  sh(directory, "git switch -q main; git commit -qm 终稿 --allow-empty")
  const last = await openWorkspaceDialog(desk, "删除")
  await last.getByText("无法检查是否有改动会丢失").waitFor()
  await last.getByRole("button", { name: "删除工作区" }).click()
  await expect.poll(async () => (await client.worktree.list()).data).toEqual([])
  expect(sh(desk.project, "git log -1 --format=%s main")).toBe("终稿\n")
})

test("a conversation with an input method, a picture and a permission request, a second one beside it, and deleting it", async () => {
  await using desk = await openClassic({ "引言.md": "# 引言", "图一.png": Buffer.from(PIXEL, "base64") })
  const { app, page, client, model, editor } = desk
  await editor.click()
  await page.keyboard.press("Control+u")
  await app.frame.getByLabel("位置").fill(join(desk.project, "图一.png"))
  await app.frame.getByRole("button", { name: "打开" }).click()
  await page.locator('[data-component="prompt-attachments"] img').waitFor()
  await editor.click()
  await app.compose("kantu", "看图")
  model.say({ call: "bash", with: { command: "wc 引言.md", description: "数字数" } }, "图里只有一个点")
  await page.keyboard.press("Enter")
  await page.getByRole("button", { name: "允许一次" }).click()
  await page.getByText("图里只有一个点").waitFor()
  const asked = JSON.stringify(model.requests[0])
  expect(["看图", "图一.png"].map((text) => asked.includes(text))).toEqual([true, true])

  const rows = page.locator('[data-component="classic-panel"] [data-session-id]')
  await page.getByRole("button", { name: "显示或隐藏侧边栏" }).click()
  await expect.poll(() => rows.count()).toBe(1)
  await page.keyboard.press("Control+t")
  await page.getByRole("heading", { name: "新对话" }).waitFor()
  model.say("第二个对话")
  await desk.send("另外")
  await page.locator("main").getByText("第二个对话").waitFor()
  await expect.poll(() => rows.count()).toBe(2)
  await page.keyboard.press("Alt+ArrowDown")
  await page.getByText("图里只有一个点").waitFor()

  await rows.nth(1).hover()
  await rows.nth(1).getByRole("button", { name: "归档" }).click()
  await page.locator("main").getByText("第二个对话").waitFor()
  expect((await client.session.list()).data.map(({ time }) => Boolean(time.archived)).sort()).toEqual([false, true])
  expect(app.errors).toEqual([])
})
