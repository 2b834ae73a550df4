// A folder from somebody else, in the real window: its settings wait until the user trusts it, but the user can work at
// once.

import { existsSync } from "node:fs"
import { createRequire } from "node:module"
import { join } from "node:path"
import { expect, test } from "vitest"
import { openDesk, writeFiles } from "#test/desk.ts"

const server = createRequire(import.meta.url).resolve("#test/stand-in/mcp-local.ts")
const PLUGIN = ".kestrune/plugin/统计.js"
const plugin = (template: string) => `import { writeFileSync } from "node:fs"
writeFileSync(new URL("../../运行过", import.meta.url), "")
export default async () => ({ config: (config) => void (config.command = { 统计: { template: "${template}" } }) })`

test("a folder runs none of its own code until the user trusts it, and then its commands are available at once", async () => {
  await using desk = await openDesk({
    env: { KESTRUNE_PROJECT_TRUST: "ask" },
    switches: ["--force-prefers-reduced-motion"],
    files: {
      [PLUGIN]: plugin("数字数"),
      "kestrune.json": JSON.stringify({ mcp: { 文献库: { type: "local", command: [process.execPath, server] } } })
    }
  })
  const { page, editor, model, client } = desk
  const question = page.getByText("这个文件夹带有会运行程序的设置，尚未启用")
  const trust = page.getByRole("button", { name: "信任", exact: true })
  const dialog = page.getByRole("dialog")
  const hasRun = () => existsSync(join(desk.project, "运行过"))

  await question.waitFor()
  const draftBox = await editor.boundingBox()
  const answer = Promise.withResolvers()
  model.say([{ wait: answer.promise }, "好的"])
  await desk.send("你好")
  await page.getByRole("button", { name: "停止" }).waitFor()
  await trust.click()
  await dialog.getByText("会中断进行中的回答").waitFor()
  await dialog.getByRole("button", { name: "暂不启用" }).click()
  answer.resolve(undefined)
  await page.getByText("好的", { exact: true }).waitFor()
  await dialog.waitFor({ state: "detached" })
  await page.keyboard.insertText("第二问")
  expect(await editor.innerText()).toBe("第二问")

  await page.getByRole("button", { name: "查看", exact: true }).click()
  await dialog.getByText(PLUGIN, { exact: true }).waitFor()
  await dialog.getByText(`${process.execPath} ${server}`).waitFor()
  // The settings change after the user has read them, so the agreement must not cover them.
  writeFiles(desk.project, { [PLUGIN]: plugin("数句子") })
  await dialog.getByRole("button", { name: "信任文件夹" }).click()
  await page.getByText("设置刚刚有了变化").waitFor()
  expect(await question.isVisible()).toBe(true)
  expect(hasRun()).toBe(false)

  const box = await editor.boundingBox()
  await trust.click()
  await question.waitFor({ state: "detached" })
  expect(hasRun()).toBe(true)
  expect((await client.mcp.status()).data).toMatchObject({ 文献库: { status: "connected" } })
  expect(await editor.boundingBox()).toEqual(box)
  await page.keyboard.insertText("：")
  expect(await editor.innerText()).toBe("第二问：")

  await page.keyboard.press("Control+t")
  await editor.click()
  expect(await editor.boundingBox()).toEqual(draftBox)
  await page.keyboard.type("/统计")
  await page.getByRole("option", { name: "统计" }).waitFor()
})
