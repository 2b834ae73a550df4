// The classic design, in the real window.

import { expect, test } from "vitest"
import { switchDesign } from "#test/design.ts"
import { type Desk, openDesk } from "#test/desk.ts"
import { sh } from "#test/repository.ts"

async function openClassic(files: Record<string, string>) {
  const desk = await openDesk({ files, switches: ["--force-prefers-reduced-motion"] })
  await desk.editor.waitFor()
  sh(desk.project, "git init -qb main && git add . && git commit -qm 初稿")
  await desk.client.instance.dispose()
  await desk.app.resize(1400, 860)
  await switchDesign(desk, "classic")
  // Its editor takes the focus, and a menu that is open then closes.
  await desk.editor.waitFor()
  return desk
}

/** Answers the folder of a new workspace, once its files are there. */
async function createWorkspace({ page, client }: Desk) {
  await page.getByRole("button", { name: "显示或隐藏侧边栏" }).click()
  await page.locator('[data-action="project-menu"]').click()
  await page.getByRole("menuitem", { name: "使用工作区" }).click()
  await page.getByRole("button", { name: "新建工作区" }).click()
  await expect.poll(async () => (await client.worktree.list()).data).toHaveLength(1)
  const [directory] = (await client.worktree.list()).data
  await expect.poll(() => sh(directory!, "ls")).toBe("引言.md\n")
  return directory!
}

async function ask({ page }: Desk, change: string) {
  await page.locator('[data-component="workspace-group"] [data-slot="head"]').nth(1).hover()
  await page.locator('[data-action="workspace-menu"]').nth(1).click()
  await page.getByRole("menuitem", { name: change }).click()
  return page.getByRole("dialog")
}

test("a workspace with a commit of its own warns before it goes, and a reset archives all its conversations", async () => {
  await using desk = await openClassic({ "引言.md": "# 引言" })
  const { page, client } = desk
  const directory = await createWorkspace(desk)
  const before = sh(directory, "echo 1 > 数据.csv; git add .; git commit -qm 数据; git log --oneline")
  for (let count = 0; count < 130; count++) await client.session.create({ directory })
  await page.keyboard.press("Control+`")
  const terminals = async () => (await client.pty.list({ directory })).data.length
  await expect.poll(terminals).toBe(1)

  const deletion = await ask(desk, "删除")
  await deletion.getByText("这里有别处没有的改动").waitFor()
  await deletion.getByRole("button", { name: "取消" }).click()
  expect(sh(directory, "git log --oneline")).toBe(before)

  const reset = await ask(desk, "重置")
  await reset.getByText("130 个对话会归档").waitFor()
  await reset.getByRole("button", { name: "重置工作区" }).click()
  await page.getByText("工作区已重置").waitFor()
  expect(sh(directory, "ls")).toBe("引言.md\n")
  const sessions = (await client.session.list({ directory, limit: 500 })).data
  expect([sessions.length, sessions.filter(({ time }) => time.archived).length]).toEqual([130, 130])
  await expect.poll(terminals).toBe(0)
  await expect.poll(() => page.locator("#terminal-panel").getByRole("tab").count()).toBe(0)
})
