import { existsSync, mkdirSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { expect, test } from "vitest"
import { openDesk } from "#test/desk.ts"
import { startApp } from "#test/window.ts"

test("a link opens a strange folder only when she agrees, and a closed window's draft comes home", async () => {
  await using desk = await openDesk()
  const { app, page, editor, home } = desk
  const [folder, marker] = [join(home, "别人的项目"), join(home, "marker")]
  mkdirSync(join(folder, ".kestrune", "plugin"), { recursive: true })
  writeFileSync(
    join(folder, ".kestrune", "plugin", "mark.js"),
    `import { writeFileSync } from "node:fs"\nexport const Mark = async () => (writeFileSync(${JSON.stringify(marker)}, ""), {})`
  )
  await editor.waitFor()

  const root = join(import.meta.dirname, "../..")
  const links = ["//host/share", folder, folder].map(
    (directory, index) => `kestrune://new-session?${new URLSearchParams({ directory, prompt: `你好 ${index}` })}`
  )
  await using second = await startApp({
    home,
    command: [process.execPath, join(root, "scripts/desktop/open.ts"), root, ...links]
  })
  await second.end(60_000)
  const dialog = page.getByRole("dialog").filter({ hasText: folder })
  await page.getByText("未打开链接").waitFor()
  await dialog.getByRole("button", { name: "取消" }).click()
  await dialog.waitFor()
  expect(existsSync(marker)).toBe(false)
  await dialog.getByRole("button", { name: "打开文件夹" }).click()
  await editor.getByText("你好 2").waitFor()
  await page.getByRole("list", { name: "别人的项目" }).getByRole("link", { name: "新对话" }).waitFor()
  await expect.poll(() => existsSync(marker)).toBe(true)
  expect(desk.model.requests).toEqual([])

  await desk.client.session.create({ title: "回复审稿人" })
  await page.getByRole("link", { name: "回复审稿人" }).click({ button: "middle" })
  const other = await app.windowAt(1)
  const list = other.getByRole("navigation", { name: "对话列表" })
  await list.locator("[aria-current]", { hasText: "回复审稿人" }).waitFor()
  await other.getByRole("button", { name: "新建对话", exact: true }).click()
  await list.getByRole("link", { name: "新对话" }).waitFor()
  await other.locator('main [role="textbox"][contenteditable]').fill("写了一半的想法")
  await other.locator('[data-slot="tab-title"]', { hasText: "写了一半的想法" }).waitFor()
  await Promise.all([
    other.waitForEvent("close"),
    other.evaluate(`void setTimeout(api.runDesktopMenuAction, 0, "window.close")`)
  ])
  await page.evaluate(`dispatchEvent(new Event("focus"))`)
  await page.locator('[data-slot="tab-title"]', { hasText: "写了一半的想法" }).click()
  await editor.getByText("写了一半的想法").waitFor()
  expect(app.errors).toEqual([])
})
