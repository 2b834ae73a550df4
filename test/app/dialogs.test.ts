import { existsSync, mkdirSync, writeFileSync } from "node:fs"
import { createRequire } from "node:module"
import { join } from "node:path"
import { expect, test } from "vitest"
import { shareDesk } from "#test/shared.ts"
import { startApp } from "#test/window.ts"

const command = [process.execPath, createRequire(import.meta.url).resolve("#test/stand-in/mcp-local.ts")]
const sharedDesk = shareDesk({
  config: {
    agent: { 审稿人: { mode: "primary" } },
    mcp: { 文献库: { type: "local", command, enabled: false } }
  }
})

const PICTURE =
  "data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=="

test("the general settings change the conversation behind the dialog at once, and survive a reload", async () => {
  const desk = await sharedDesk({ "摘要.md": "旧的说法\n" })
  const { page } = desk
  desk.model.say(
    [{ thinking: "先看看字数" }, { call: "bash", with: { command: "echo 共$((6*7))字", description: "数字数" } }],
    { call: "read", with: { filePath: "摘要.md" } },
    { call: "edit", with: { filePath: "摘要.md", oldString: "旧的说法", newString: "新的说法" } },
    "改好了，见 `摘要`"
  )
  await desk.send("改一下摘要")
  await page.getByText("改好了").waitFor()

  const main = page.locator("main")
  const effects = [
    { row: "显示思考过程", on: main.locator('[data-component="reasoning-part"]'), before: true },
    { row: "展开命令输出", on: main.getByText("共42字"), before: false },
    { row: "展开文件修改", on: main.getByText("旧的说法"), before: true },
    { row: "显示终端", on: page.locator('[data-component="shell-navigation"] [data-icon="console"]'), before: true },
    { row: "搜索框", on: page.getByRole("button", { name: "搜索 Quorvel" }), before: true },
    { row: "状态按钮", on: page.locator('[data-slot="status-trigger"]'), before: true }
  ]
  const shown = () => Promise.all(effects.map(async ({ row, on }) => [row, await on.first().isVisible()]))
  const codeFont = () => page.evaluate(`getComputedStyle(document.querySelector("main p code")).fontFamily`)
  await expect.poll(shown).toEqual(effects.map(({ row, before }) => [row, before]))

  async function agents() {
    const choices = page.locator('[role="option"], [role="menuitemradio"]')
    await main.getByText("执行", { exact: true }).last().click()
    await choices.first().waitFor()
    const names = await choices.allInnerTexts()
    await page.keyboard.press("Escape")
    await choices.first().waitFor({ state: "detached" })
    return names
  }
  expect(await agents()).not.toContain("审稿人")

  await page.keyboard.press("Control+,")
  await page.getByRole("switch", { name: "自定义助手" }).press("Space")
  for (const { row } of effects) await page.getByRole("switch", { name: row, exact: true }).press("Space")
  await page.getByLabel("代码字体").fill("等距更纱黑体")
  await page.keyboard.press("Escape")
  const changed = effects.map(({ row, before }) => [row, !before])
  await expect.poll(shown).toEqual(changed)
  expect(await codeFont()).toMatch(/^"?等距更纱黑体/)
  expect(await agents()).toContain("审稿人")

  await page.reload()
  await page.getByText("改好了").waitFor()
  await expect.poll(shown).toEqual(changed)
})

test("a link opens an unknown folder only after a confirmation, and the draft of a closed window moves to another one", async () => {
  const desk = await sharedDesk()
  const { app, page, editor, home } = desk
  const folder = join(home, "别人的项目")
  const marker = join(home, "marker")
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
  await page.getByRole("list", { name: "别人的项目" }).getByRole("link", { name: "你好 2" }).waitFor()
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
  await list.getByRole("link", { name: "写了一半的想法" }).waitFor()
  await Promise.all([
    other.waitForEvent("close"),
    other.evaluate(`void setTimeout(api.runDesktopMenuAction, 0, "window.close")`)
  ])
  await page.evaluate(`dispatchEvent(new Event("focus"))`)
  await page.locator('[data-slot="tab-title"]', { hasText: "写了一半的想法" }).click()
  await editor.getByText("写了一半的想法").waitFor()
  expect(app.errors).toEqual([])
})

test("the command palette opens a conversation of another project, a fork of it, a new window, the MCP servers, and a new conversation", async () => {
  const desk = await sharedDesk()
  const { page, editor, client } = desk
  const directory = join(desk.home, "青年基金")
  mkdirSync(directory)
  const { id: sessionID } = (await client.session.create({ title: "立项依据", directory })).data
  for (const text of ["第一问", "第二问", "第三问"]) {
    desk.model.say(`答${text}`)
    const picture = { type: "file", mime: "image/png", filename: "图 2.png", url: PICTURE } as const
    const parts = [{ type: "text", text } as const, ...(text === "第二问" ? [picture] : [])]
    await client.session.prompt({ sessionID, directory, parts })
  }
  async function choose(typed: string, option: string) {
    // Typed at once, while the palette is still loading.
    await page.keyboard.press("Control+Shift+P")
    await page.keyboard.type(typed)
    await expect.poll(() => page.getByRole("combobox").inputValue()).toBe(typed)
    await page.getByRole("option", { name: option }).click()
  }
  const main = page.locator("main")

  await editor.click()
  await choose("立项", "立项依据 青年基金")
  await main.getByText("答第三问").waitFor()
  // Screen readers say which conversation this is.
  await page.locator('[data-slot="announcement"][data-text="立项依据"]').waitFor({ state: "attached" })

  await choose("fork", "从消息创建分支")
  await page.getByRole("option", { name: "第二问" }).click()
  await editor.getByText("第二问").waitFor()
  await page.locator("[contenteditable]:focus").getByText("第二问").waitFor()
  await main.getByText("答第一问").waitFor()
  await main.getByRole("img", { name: "图 2.png" }).waitFor()
  expect(await main.getByText("答第二问").count()).toBe(0)

  await choose("窗口", "新建窗口")
  await desk.app.windowAt(1)

  await choose("mcp", "MCP 服务")
  await page.getByRole("dialog").getByText("文献库").click()
  await page.getByText("已连接 1 个，共 1 个").waitFor()
  await page.keyboard.press("Escape")

  await page.getByRole("button", { name: "青年基金", exact: true }).click({ button: "right" })
  await page.getByRole("menuitem", { name: "编辑项目" }).click()
  await page.getByLabel("名称").fill("基金申请书")
  await page.keyboard.press("Enter")
  await page.getByRole("button", { name: "基金申请书", exact: true }).waitFor()
  await page.getByRole("dialog").waitFor({ state: "detached" })

  await choose("新建", "新建对话")
  await page.getByRole("heading", { name: "今天，从哪一段写起？" }).waitFor()
})
