import { mkdirSync } from "node:fs"
import { createRequire } from "node:module"
import { join } from "node:path"
import { expect, test } from "vitest"
import { openDesk } from "#test/desk.ts"

const PICTURE =
  "data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=="

test("the palette leads to a conversation of another project, to a fork of it, and to the MCP servers", async () => {
  const command = [process.execPath, createRequire(import.meta.url).resolve("#test/stand-in/mcp-local.ts")]
  await using desk = await openDesk({ config: { mcp: { 文献库: { type: "local", command, enabled: false } } } })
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
    await page.keyboard.press("Control+Shift+P")
    await page.getByRole("combobox").fill(typed)
    await page.getByRole("option", { name: option }).click()
  }
  const main = page.locator("main")

  await editor.click()
  await choose("立项", "立项依据 青年基金")
  await main.getByText("答第三问").waitFor()

  await choose("fork", "从消息创建分支")
  await page.getByRole("dialog").getByRole("button", { name: "第二问" }).click()
  await editor.getByText("第二问").waitFor()
  await main.getByText("答第一问").waitFor()
  await main.getByRole("img", { name: "图 2.png" }).waitFor()
  expect(await main.getByText("答第二问").count()).toBe(0)

  await choose("mcp", "MCP 服务")
  await page.getByRole("dialog").getByText("文献库").click()
  await page.getByText("已连接 1 个，共 1 个").waitFor()
  await page.keyboard.press("Escape")

  await page.getByRole("button", { name: "青年基金", exact: true }).click({ button: "right" })
  await page.getByRole("menuitem", { name: "编辑项目" }).click()
  await page.getByLabel("名称").fill("基金申请书")
  await page.keyboard.press("Enter")
  await page.getByRole("button", { name: "基金申请书", exact: true }).waitFor()
})
