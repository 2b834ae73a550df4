import { expect, test } from "vitest"
import { openDesk } from "#test/desk.ts"

const patiently = { timeout: 20_000 }
const lines = Array.from({ length: 500 }, (_, index) => `第 ${index + 1} 行`).join("\n")

test("files open beside the conversation, and their tabs, comments and places outlast a reload", async () => {
  await using desk = await openDesk({ files: { "x.md": "# 绿地", "y.md": "# 热岛", "章节/方法.tex": lines } })
  const { app, page } = desk
  const panel = page.getByRole("region", { name: "改动与文件" })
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
  await expect.poll(tabs, patiently).toEqual(["y.md?"])
  await tab("y.md").dblclick()
  await filter.fill("x.m")
  await filter.press("Enter")
  await expect.poll(tabs, patiently).toEqual(["y.md", "x.md"])

  const [from, to] = [(await tab("x.md").boundingBox())!, (await tab("y.md").boundingBox())!]
  await page.mouse.move(from.x + 20, from.y + 10)
  await page.mouse.down()
  await page.mouse.move(to.x + 10, to.y + 10, { steps: 12 })
  await expect.poll(async () => (await tab("y.md").boundingBox())!.x, patiently).toBeGreaterThan(to.x + 40)
  await page.mouse.up()
  await expect.poll(tabs, patiently).toEqual(["x.md", "y.md"])

  await filter.press("Escape")
  await row("章节").click()
  await row("方法.tex").dblclick()
  await panel.getByText("第 1 行", { exact: true }).waitFor()
  await source.evaluate((viewport) => (viewport.scrollTop = 24 * 295))
  await panel.locator('[data-column-number="300"]').click()
  await panel.getByRole("textbox").fill("补上出处")
  await page.keyboard.press("Enter")
  await desk.send("请改")
  await page.locator("main").getByText("已改", { exact: true }).waitFor()
  expect(JSON.stringify(desk.model.requests)).toMatch(/line 300 of 章节\/方法.tex: 补上出处/)

  await Promise.all([page.waitForEvent("load"), page.evaluate("location.reload()")])
  await expect.poll(tabs, patiently).toEqual(["x.md", "y.md", "方法.tex"])
  await panel.getByText("第 300 行", { exact: true }).waitFor()
  await row("方法.tex").dragTo(desk.editor)
  await desk.editor.getByText("方法.tex").waitFor()

  await tab("x.md").click({ button: "middle" })
  await app.press("Control+w")
  await expect.poll(tabs, patiently).toEqual(["y.md"])

  // The workbench's panel takes the same place, and gives it back.
  await page.getByRole("navigation").getByRole("button", { name: "文件", exact: true }).click()
  await panel.waitFor({ state: "detached" })
  await page.getByRole("button", { name: "显示或隐藏侧面板" }).click()
  await tab("y.md").waitFor()
  expect(app.errors).toEqual([])
})
