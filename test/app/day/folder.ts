// The user works with the agent in the folder of a thesis, and then alone in the terminal. The steps build on one
// another, and can be repeated from the first one. Commands must need permission on the desk.

import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs"
import { dirname, join } from "node:path"
import type { Locator } from "playwright-core"
import { expect } from "vitest"
import type { Desk } from "#test/desk.ts"
import { sh } from "#test/repository.ts"

const slow = { timeout: 20_000 }
const thesis = ({ home }: Desk) => join(home, "Documents", "博士论文")
const read = (desk: Desk, name: string) => readFileSync(join(thesis(desk), name), "utf8")
const reviewOf = ({ page }: Desk) => page.locator('[data-component="session-review-panel"]')
const lastRequest = ({ model }: Desk) => JSON.stringify(model.requests.at(-1)?.body.messages)

export async function openThesis(desk: Desk) {
  const { app, page } = desk
  const folder = thesis(desk)
  if (existsSync(folder)) sh(folder, "git reset -q --hard 初稿; git clean -fdq")
  else writeThesis(folder)

  await page.getByRole("button", { name: "打开项目" }).dblclick()
  await app.frame.getByText("博士论文", { exact: true }).click()
  await app.frame.getByRole("button", { name: "选择" }).click()
  await page.locator("main").getByRole("button", { name: "博士论文" }).waitFor()
}

export async function changeThreeFiles(desk: Desk) {
  const { page, model } = desk
  const edit = (filePath: string, oldString: string, newString: string) => ({
    call: "edit",
    with: { filePath, oldString, newString }
  })
  const run = (command: string) => ({ call: "bash", with: { command, description: "整理" } })
  const dock = page.locator('[data-component="dock-prompt"]')
  model.say(
    [
      edit("摘要.md", "观察了两年", "连续观察了两年"),
      edit("绪论.md", "第 3 段：苍鹭在湿地里觅食", "第 3 段：苍鹭在浅水里觅食"),
      edit("结论.md", "偏好浅水", "偏好浅水和缓坡")
    ],
    // The second request arrives after the first answer, and appears under the pointer. The second click of the double
    // click must not answer it.
    [run("perl -pe 1 观察.csv"), { wait: 300 }, run("rm -r 第1章")]
  )
  await desk.send("把摘要、绪论和结论的说法统一")
  await dock.getByText("perl -pe 1 观察.csv").waitFor()
  await dock.getByRole("button", { name: "允许一次" }).dblclick()
  await dock.getByText("rm -r 第1章").waitFor()
  await dock.getByRole("button", { name: "拒绝" }).click()
  await page.getByText("改动了 3 个文件").waitFor()

  expect(read(desk, "摘要.md")).toContain("连续观察了两年")
  expect(read(desk, "绪论.md")).toContain("苍鹭在浅水里觅食")
  expect(read(desk, "结论.md")).toContain("浅水和缓坡")
  expect(existsSync(join(thesis(desk), "第1章"))).toBe(true)
}

export async function commentOnLine(desk: Desk) {
  const { page, model } = desk
  const review = reviewOf(desk)
  await show(desk, "更改", review)
  await review.getByRole("treeitem", { name: "摘要.md" }).click()
  await review.getByText("连续观察了两年").waitFor()
  // On the main branch, there is no comparison with the main branch.
  await review.getByRole("button", { name: "未提交的更改" }).click()
  await expect.poll(() => page.getByRole("option").allInnerTexts(), slow).toEqual(["未提交的更改", "助手最近的更改"])
  await page.keyboard.press("Escape")
  await review.locator('[data-column-number="3"]').last().click()
  await review.getByRole("textbox", { name: "添加批注" }).fill("是哪两年？")
  await page.keyboard.press("Enter")
  await review.locator("[data-comment-id]").getByText("是哪两年？").waitFor()

  const change = { filePath: "摘要.md", oldString: "连续观察了两年", newString: "从 2024 年起连续观察了两年" }
  model.say({ call: "edit", with: change }, "年份已经注明。")
  await desk.send("请按批注修改")
  await page.locator("main").getByText("年份已经注明。").waitFor()
  await review.getByText("从 2024 年起连续观察了两年").waitFor()
  expect(lastRequest(desk)).toContain("regarding line 3 of 摘要.md: 是哪两年？")
  expect(lastRequest(desk)).toContain("3月9日,苍鹭,7")
}

export async function undoAndRedo(desk: Desk) {
  const { page, editor } = desk
  const abstract = () => read(desk, "摘要.md")
  await desk.send("/undo")
  await editor.getByText("请按批注修改").waitFor()
  await reviewOf(desk).getByText("从 2024 年起连续观察了两年").waitFor({ state: "detached" })
  expect(abstract()).toContain("连续观察了两年")
  expect(abstract()).not.toContain("2024")

  // Typed after the reverted message, which is in the editor again.
  await page.keyboard.insertText("/redo")
  await page.keyboard.press("Enter")
  await page.locator("main").getByText("年份已经注明。").waitFor()
  await expect.poll(abstract, slow).toContain("从 2024 年起")
}

export async function lookAtResults(desk: Desk) {
  const { page } = desk
  const terminal = page.locator("#terminal-panel")
  const review = reviewOf(desk)
  await show(desk, "终端", terminal)
  await expect.poll(() => terminal.locator(".xterm-rows").innerText(), slow).toMatch(/[$#]\s*$/)
  await terminal.locator(".xterm").click()
  await page.keyboard.insertText(`'${process.execPath}' '${join(import.meta.dirname, "chart.ts")}'`)
  await page.keyboard.press("Enter")

  await show(desk, "更改", review)
  await review.getByRole("treeitem", { name: "苍鹭.png" }).click(slow)
  const widths = () => review.locator("img").evaluateAll((all) => all.map((one) => Reflect.get(one, "naturalWidth")))
  await expect.poll(widths, slow).toEqual([320])

  const files = page.locator('[data-component="files-panel"]')
  await show(desk, "对话中的文件", files)
  await files.getByRole("button", { name: /^全部/ }).click()
  await files.locator('[data-path="苍鹭.xlsx"]').click()
  await files.getByRole("cell", { name: "白鹭" }).waitFor()
  await files.locator('[data-icon="back"]').first().click()

  // The list shows new files that the user creates in the terminal.
  await terminal.locator(".xterm").click()
  await page.keyboard.insertText("cp 苍鹭.png 副本.png")
  await page.keyboard.press("Enter")
  await files.locator('[data-path="副本.png"]').waitFor(slow)
}

async function show({ page }: Desk, button: string, panel: Locator) {
  if (!(await panel.isVisible())) await page.getByRole("button", { name: button, exact: true }).click()
  await panel.waitFor()
}

function writeThesis(folder: string) {
  const files: Record<string, string> = {
    "摘要.md": "# 摘要\n\n本文研究城市湿地里的苍鹭。我们在三个样地观察了两年。\n",
    "绪论.md": Array.from({ length: 60 }, (_, at) => `第 ${at} 段：苍鹭在湿地里觅食。\n`).join("\n"),
    "结论.md": "# 结论\n\n苍鹭偏好浅水。\n",
    "观察.csv": "日期,鸟,只数\n3月2日,苍鹭,4\n3月9日,苍鹭,7\n3月16日,白鹭,2\n"
  }
  for (let at = Object.keys(files).length; at < 2000; at++) files[`第${(at % 20) + 1}章/草稿 ${at}.md`] = `草稿 ${at}\n`
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(join(folder, dirname(name)), { recursive: true })
    writeFileSync(join(folder, name), text)
  }
  sh(folder, "git init -q -b main; git add -A; git commit -q -m 初稿; git tag 初稿")
}
