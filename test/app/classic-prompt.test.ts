// Writing prompts in the classic design, which uses the same editor.

import { join } from "node:path"
import { expect, test } from "vitest"
import { switchDesign } from "#test/design.ts"
import { openDesk } from "#test/desk.ts"
import { dropFiles } from "#test/drop.ts"

test("a prompt with an input method, mentions and attachments can be sent, answered with a question, stopped and restored", async () => {
  const files = { "章节/引言.md": "甲", "数据.csv": "一,二" }
  await using desk = await openDesk({ config: { permission: { bash: "ask" } }, files })
  const { app, editor, model, page, project } = desk
  await switchDesign(desk, "classic")
  const written = async () => (await editor.innerText()).replace("\u200b", "")
  const attachments = page.locator('[data-component="prompt-attachments"]')

  await editor.click()
  await app.compose("qingkan", "请看")
  await app.type("@")
  await app.compose("yinyan", "引言")
  await page.getByRole("option", { name: /引言.md/ }).waitFor()
  await app.press("Enter")
  await expect.poll(written).toBe("请看@章节/引言.md ")
  await page.evaluate(`navigator.clipboard.writeText("第一行\\r\\n第二行")`)
  await app.press("ControlOrMeta+V")
  await expect.poll(written).toBe("请看@章节/引言.md 第一行\n第二行")
  await app.press("ControlOrMeta+Z")
  await expect.poll(written).toBe("请看@章节/引言.md ")

  await dropFiles(editor, join(project, "章节"))
  await page.getByText("无法添加文件夹").waitFor()
  await dropFiles(editor, join(project, "数据.csv"))
  await attachments.getByText("数据.csv").waitFor()

  const more = Promise.withResolvers<void>()
  model.say({ call: "bash", with: { command: "echo 好 > 新.md", description: "写" } }, [
    "写好了",
    { wait: more.promise }
  ])
  await app.compose("xie", "写")
  await app.press("Enter")
  await page.getByRole("button", { name: "允许一次" }).click()
  await page.getByText("写好了").waitFor()
  expect(JSON.stringify(model.requests)).toMatch(/请看@章节\/引言.md 写.*一,二/s)
  await editor.click()
  await app.press("Escape")
  await page.getByText("已中断").waitFor()

  await app.press("ArrowUp")
  await expect.poll(written).toBe("请看@章节/引言.md 写")
  await attachments.getByText("数据.csv").waitFor()

  const begin = () => page.getByRole("button", { name: "新建对话", exact: true }).click()
  await begin()
  await expect.poll(written).toBe("")
  model.say("第一答")
  await app.compose("wen", "先问")
  await app.press("Enter")
  await app.compose("zaiwen")
  await expect.poll(() => JSON.stringify(model.requests)).toContain("先问")
  // Long enough for the new conversation's page to replace this one, which must not happen during a composition.
  await page.waitForTimeout(500)
  expect(await written()).toBe("zaiwen")
  await page.keyboard.insertText("再问")
  await page.getByText("第一答").waitFor()
  await expect.poll(written).toBe("再问")

  await begin()
  await expect.poll(written).toBe("")
  await app.compose("xiayipian", "下一篇")
  await switchDesign(desk, "workbench")
  await expect.poll(written).toBe("下一篇")
  expect(app.errors).toEqual([])
})
