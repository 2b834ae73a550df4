import { expect, test } from "vitest"
import { openDesk } from "#test/desk.ts"

const lines = Array.from(
  { length: 500 },
  (_, index) => `第 ${index + 1} 行${"，绿地降温".repeat(index < 200 ? 20 : 0)}`
).join("\n")

test("files open beside the conversation, and their tabs, comments and places outlast a reload", async () => {
  await using desk = await openDesk({ files: { "x.md": "# 绿地", "y.md": "# 热岛", "章节/方法.tex": lines } })
  const { app, page } = desk
  const panel = page.getByRole("region", { name: "更改与文件" })
  const [filter, source] = [panel.getByRole("combobox"), panel.locator(".file-source > [data-scrollable]")]
  const [row, tab] = [
    (name: string) => panel.getByRole("treeitem", { name }),
    (name: string) => panel.getByRole("tab", { name })
  ]
  const tabs = () =>
    page.evaluate<string[]>(`[...document.querySelectorAll("#review-panel [role=tab] [data-component=file-visual]")]
      .map((tab) => tab.textContent + ("temporary" in tab.dataset ? "?" : ""))`)
  desk.model.say("好的", "已改")
  await desk.send("你好")
  await page.locator("main").getByText("好的").waitFor()

  await page.getByRole("button", { name: "显示或隐藏侧面板" }).click()
  await panel.locator("header").getByRole("button", { name: "打开文件" }).first().click()
  await row("x.md").click()
  await row("y.md").click()
  await expect.poll(tabs).toEqual(["y.md?"])
  await tab("y.md").dblclick()
  await filter.fill("x.m")
  await filter.press("Enter")
  await expect.poll(tabs).toEqual(["y.md", "x.md"])

  const [from, to] = [(await tab("x.md").boundingBox())!, (await tab("y.md").boundingBox())!]
  await page.mouse.move(from.x + 20, from.y + 10)
  await page.mouse.down()
  await page.mouse.move(to.x + 10, to.y + 10, { steps: 12 })
  await expect.poll(async () => (await tab("y.md").boundingBox())!.x).toBeGreaterThan(to.x + 40)
  await page.mouse.up()
  await expect.poll(tabs).toEqual(["x.md", "y.md"])

  await filter.press("Escape")
  await row("章节").click()
  await row("方法.tex").dblclick()
  await panel.getByText("第 1 行，").waitFor()
  // Through the wrapped paragraphs, whose heights are known only once they were drawn.
  const lineNumber = panel.locator('[data-column-number="300"]')
  await expect
    .poll(() => source.evaluate((viewport) => viewport.scrollBy(0, 1000)).then(() => lineNumber.count()), {
      interval: 20
    })
    .toBe(1)
  await lineNumber.click()
  await panel.getByRole("textbox").fill("补上出处")
  await page.keyboard.press("Enter")
  await desk.send("请改")
  await page.locator("main").getByText("已改", { exact: true }).waitFor()
  expect(JSON.stringify(desk.model.requests)).toMatch(/line 300 of 章节\/方法.tex: 补上出处/)

  await Promise.all([page.waitForEvent("load"), page.evaluate("location.reload()")])
  await expect.poll(tabs).toEqual(["x.md", "y.md", "方法.tex"])
  await panel.getByText("第 300 行", { exact: true }).waitFor()
  await row("方法.tex").dragTo(desk.editor)
  await desk.editor.getByText("方法.tex").waitFor()

  // A comment's chip leads back to it, through the preview of its file.
  await tab("y.md").click()
  await panel.getByText("源码").click()
  await panel.locator('[data-column-number="1"]').click()
  await panel.getByRole("textbox").fill("换个标题")
  await tab("x.md").click()
  await tab("y.md").click()
  await panel.getByText("源码").click()
  expect(await panel.getByRole("textbox").inputValue()).toBe("换个标题")
  await panel.getByRole("textbox").focus()
  await page.keyboard.press("Enter")
  await tab("方法.tex").click()
  await page.locator('[data-component="session-panel"]').getByText("换个标题").click()
  await panel.getByText("换个标题").waitFor()

  await tab("方法.tex").click()
  await tab("x.md").click({ button: "middle" })
  await app.press("Control+w")
  await expect.poll(tabs).toEqual(["y.md"])

  // The workbench's panel takes the same place, and gives it back.
  await page.getByRole("navigation").getByRole("button", { name: "对话中的文件" }).click()
  await panel.waitFor({ state: "detached" })
  await page.getByRole("button", { name: "显示或隐藏侧面板" }).click()
  await tab("y.md").waitFor()
  expect(app.errors).toEqual([])
})
