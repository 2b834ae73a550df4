// A conversation in the classic design, with the panels around it.

import { execFileSync } from "node:child_process"
import { expect, test } from "vitest"
import { switchDesign } from "#test/design.ts"
import { openDesk, writeFiles } from "#test/desk.ts"

const paragraphs = (count: number, changed = 0) =>
  Array.from({ length: count }, (_, at) => `第 ${at + 1} 段${at + 1 === changed ? "，改过" : ""}\n`).join("")
const chapters = (changed?: number) =>
  Object.fromEntries(Array.from({ length: 40 }, (_, at) => [`章节/第 ${at + 10} 章.md`, paragraphs(60, changed)]))

test("forty changed chapters are reviewed in one list, and comments, files and terminals are shown beside the conversation", async () => {
  await using desk = await openDesk({ config: { shell: "bash" }, files: chapters() })
  const { app, page, project, model } = desk
  const git = (...args: string[]) =>
    execFileSync("git", ["-c", "user.name=林", "-c", "user.email=lin@example.org", ...args], { cwd: project })
  for (const command of ["init -q", "add .", "commit -qm 初稿"]) git(...command.split(" "))
  await switchDesign(desk, "classic")

  model.say("都改了", "已缩短")
  await desk.send("请改各章")
  await page.locator("main").getByText("都改了").waitFor()
  writeFiles(project, chapters(30))

  const review = page.locator('[data-component="session-review"]')
  const tree = page.locator("#file-tree-panel")
  const fold = (name: string) => review.getByRole("button", { name })
  await page.getByRole("button", { name: "显示或隐藏文件列表" }).click()
  await page.getByRole("button", { name: "显示或隐藏侧面板" }).click()
  await fold("全部展开").click()
  await review.getByText("第 30 段，改过").first().waitFor()
  await tree.getByText("第 28 章.md").click()
  const section = review.locator('[data-path="章节/第 28 章.md"]')
  await section.getByText("第 30 段，改过").waitFor()
  const topOf = async () => (await section.boundingBox())!.y - (await review.locator(".scroll-view").boundingBox())!.y
  await expect.poll(async () => Math.abs(await topOf())).toBeLessThan(2)

  await section.locator('[data-column-number="30"]').last().click()
  await section.getByRole("textbox").fill("这段太长")
  await page.keyboard.press("Enter")
  writeFiles(project, { "章节/第 28 章.md": `导语\n${paragraphs(60, 30)}` })
  await section.getByText("第 31 行").waitFor()
  await fold("全部收起").click()
  await page.locator('[data-component="session-panel"]').getByText("这段太长").click()
  await section.locator("[data-comment-id]").getByText("这段太长").waitFor()
  await desk.send("请照批注改")
  await page.locator("main").getByText("已缩短").waitFor()
  expect(JSON.stringify(model.requests)).toMatch(/line 31 of 章节\/第 28 章.md: 这段太长/)

  await tree.getByRole("tab", { name: "全部文件" }).click()
  await tree.getByText("章节").click()
  await tree.getByText("第 11 章.md").click()
  await page.locator("#review-panel").getByRole("tab", { name: "第 11 章.md" }).waitFor()

  const terminal = page.locator("#terminal-panel")
  const shells = page.locator("#terminal-panel").getByRole("tab")
  await app.press("Control+`")
  await terminal.getByRole("button", { name: "新建终端" }).click()
  await expect.poll(() => shells.count()).toBe(2)
  const widths = await Promise.all(
    [terminal, page.locator("main")].map(async (part) => (await part.boundingBox())!.width)
  )
  expect(widths[0]).toBeGreaterThan(widths[1]! - 60)

  await app.resize(700, 720)
  await page.getByRole("tab", { name: "对话", exact: true }).click()
  await desk.editor.waitFor()
  await page.getByRole("tab", { name: "40 项更改" }).first().click()
  await desk.editor.waitFor({ state: "hidden" })

  await app.resize(640, 480)
  await page.getByRole("tab", { name: "对话", exact: true }).click()
  const prompt = page.locator('[data-component="session-prompt-dock"]')
  const isWhole = async () => {
    const [box, below] = await Promise.all([prompt.boundingBox(), terminal.boundingBox()])
    return box!.y + box!.height <= below!.y
  }
  await expect.poll(isWhole).toBe(true)
  expect(app.errors).toEqual([])
})
