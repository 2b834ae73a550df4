import { expect, test } from "vitest"
import { openDesk } from "#test/desk.ts"

test("the general settings act at once on the conversation behind them, and outlast a reload", async () => {
  await using desk = await openDesk({
    config: { agent: { 审稿人: { mode: "primary" } } },
    // Of no known kind: the card of a file that has a preview is always open.
    files: { "摘要.draft": "旧的说法\n" }
  })
  const { page } = desk
  desk.model.say(
    [{ thinking: "先看看字数" }, { call: "bash", with: { command: "echo 共$((6*7))字", description: "数字数" } }],
    { call: "read", with: { filePath: "摘要.draft" } },
    { call: "edit", with: { filePath: "摘要.draft", oldString: "旧的说法", newString: "新的说法" } },
    "改好了，见 `摘要`"
  )
  await desk.send("改一下摘要")
  await page.getByText("改好了").waitFor()

  const main = page.locator("main")
  const effects = [
    { row: "显示思考过程", on: main.locator('[data-component="reasoning-part"]'), before: true },
    { row: "展开命令输出", on: main.getByText("共42字"), before: false },
    { row: "展开文件修改", on: main.getByText("旧的说法"), before: false },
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
