import { createRequire } from "node:module"
import { expect, test } from "vitest"
import { switchDesign } from "#test/design.ts"
import { shareDesk } from "#test/shared.ts"

const command = [process.execPath, createRequire(import.meta.url).resolve("#test/stand-in/mcp-local.ts")]
const server = { type: "local" as const, command }
const sharedDesk = shareDesk({
  upgraded: true,
  config: { mcp: { 文献库: server, 数据: server, 图库: { ...server, enabled: false } } }
})

test("a changed setting is written once, moving the pointer over the sounds loads only one, and each design can switch to the other", async () => {
  const desk = await sharedDesk()
  const { page, client, app } = desk
  await client.session.create({ title: "回复审稿人" })
  await page.getByRole("link", { name: "回复审稿人" }).click()
  const tabs = page.locator('[data-slot="tab-title"]')
  await tabs.getByText("回复审稿人").waitFor()
  const before = await tabs.allInnerTexts()
  const sent: string[] = []
  page.on("request", (request) => {
    if (request.method() === "PATCH") sent.push(`${new URL(request.url()).pathname} ${request.postData()}`)
    if (request.url().endsWith(".aac")) sent.push("a clip")
  })

  await page.keyboard.press("Control+,")
  await page.getByRole("dialog", { name: "设置" }).waitFor()
  const shell = page.getByRole("button", { name: /^Shell/ })
  const bash = page.getByRole("option", { name: /bash$/ }).first()
  await shell.click()
  await bash.click()
  await page.getByRole("button", { name: "更换 Shell" }).click()
  await expect.poll(() => sent).toEqual([expect.stringMatching(/^\/global\/config \{"shell":".*bash"\}$/)])
  await expect.poll(() => shell.getAttribute("aria-label")).toContain("bash")
  await shell.click()
  await bash.click()
  await bash.waitFor({ state: "detached" })

  await page.getByRole("button", { name: /^完成提示音/ }).click()
  const [first, second] = await Promise.all(
    [0, 1].map((at) =>
      page
        .getByRole("option")
        .nth(at + 1)
        .boundingBox()
    )
  )
  const x = first!.x + 20
  const top = first!.y + 10
  for (let at = 0; at < 5; at++) await page.mouse.move(x, top + at * (second!.y - first!.y))
  await expect.poll(() => sent.length).toBe(2)
  await page.keyboard.press("Escape")

  const newInterface = page.getByRole("switch", { name: "新版界面" })
  await newInterface.press("Space")
  await page.locator('[data-slot="titlebar-classic"]').waitFor()
  await page.getByRole("tab", { name: "快捷键" }).waitFor()
  await page.getByRole("tab", { name: "快捷键" }).click()
  await page.getByRole("button", { name: /^打开设置/ }).waitFor()
  await page.getByRole("tab", { name: "通用" }).click()
  await newInterface.press("Space")
  await page.locator('[data-slot="titlebar-v2"]').waitFor()
  await page.getByRole("tab", { name: "关于与更新" }).waitFor()
  expect(await tabs.allInnerTexts()).toEqual(before)
  expect(sent).toEqual([expect.stringMatching(/bash/), "a clip"])
  await page.keyboard.press("Escape")
  await page.getByRole("dialog").waitFor({ state: "detached" })
  expect(app.errors).toEqual([])
})

test("the classic status card counts the connected MCP servers, also after a reload, and closes for a dialog", async () => {
  const desk = await sharedDesk()
  const { page, client } = desk
  await client.session.create({ title: "立项依据" })
  await switchDesign(desk, "classic")
  await page.getByRole("link", { name: "立项依据" }).click()
  const status = page.locator('[data-slot="status-trigger"]')
  const tab = page.getByRole("tab", { name: /MCP$/ })
  await status.click()
  await expect.poll(() => tab.innerText()).toBe("2 MCP")
  await tab.click()
  await page.getByRole("switch", { name: /^文献库/ }).press("Space")
  await expect.poll(() => tab.innerText()).toBe("1 MCP")
  await page.reload()
  await status.click()
  await expect.poll(() => tab.innerText()).toBe("1 MCP")

  await page.getByRole("button", { name: "管理服务器" }).click()
  await tab.waitFor({ state: "detached" })
  await page.keyboard.press("Escape")
  await expect.poll(() => page.getByRole("dialog").count()).toBe(0)
})
