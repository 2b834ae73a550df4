import { execFileSync } from "node:child_process"
import { mkdirSync, readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { expect, test } from "vitest"
import { openDesk } from "#test/desk.ts"
import type { Reply } from "#test/stand-in/model.ts"

const paragraphs = (count: number, word = "段") =>
  Array.from({ length: count }, (_, at) => `第 ${at + 1} ${word}\n`).join("")

test("she reviews the changes line by line, and her comments go with the next prompt", async () => {
  const chapters = Array.from({ length: 30 }, (_, at) => `章 ${at}/稿.md`)
  const files = { "a.md": paragraphs(500), ...Object.fromEntries(chapters.map((name) => [name, "旧稿\n"])) }
  await using desk = await openDesk({ files })
  const { page, project, model } = desk
  const git = (...args: string[]) =>
    execFileSync("git", ["-c", "user.name=林", "-c", "user.email=lin@example.org", ...args], { cwd: project })
  const review = page.locator('[data-component="session-review"]')
  const number = (line: number, type = "") => review.locator(`[data-column-number="${line}"]${type}`).last()
  const lastRequest = () => JSON.stringify(model.requests.at(-1))
  async function send(text: string, ...replies: Reply[]) {
    model.say(...replies, `${text}：好了`)
    await desk.send(text)
    await page.locator("main").getByText(`${text}：好了`).waitFor()
  }
  async function comment(text: string) {
    await review.getByRole("textbox", { name: "添加批注" }).fill(text)
    await page.keyboard.press("Enter")
    await review.locator("[data-comment-id]").getByText(text).waitFor()
  }
  async function seeLine500() {
    await expect
      .poll(async () => {
        await review.locator("section .scroll-view__viewport").evaluate((view) => (view.scrollTop = view.scrollHeight))
        return review.getByText("第 500 段").count()
      })
      .toBeGreaterThan(0)
    await review.locator("section .scroll-view__viewport").evaluate((view) => (view.scrollTop = 0))
  }

  const edit = (oldString: string, newString: string) => ({
    call: "edit",
    with: { filePath: "a.md", oldString, newString }
  })
  await send("改第二段", edit("第 2 段\n", "第二段\n"))
  await page.getByRole("button", { name: "显示或隐藏侧面板" }).click()
  await page.getByRole("tab", { name: "更改" }).click()
  await review.getByRole("button", { name: "显示全部行" }).click()
  await seeLine500()

  await send("谢谢")
  const loads = join(desk.home, "loads.txt")
  mkdirSync(join(project, ".kestrune/plugin"), { recursive: true })
  writeFileSync(
    join(project, ".kestrune/plugin/count.js"),
    `import { appendFileSync } from "node:fs"
    export default async () => (appendFileSync(${JSON.stringify(loads)}, "loaded\\n"), {})`
  )
  await review.getByRole("button", { name: "创建 Git 仓库" }).click()
  await review.getByText("未提交的更改").waitFor()
  git("add", ".")
  git("commit", "-m", "初稿")

  await send("改中间", edit("第 250 段\n", "中间一段\n"))
  await review.getByText("已修改").waitFor()
  await seeLine500()

  await number(12).dragTo(number(8))
  await comment("fix")
  await page.reload()
  await review.getByText("第 8–12 行").waitFor()
  const [line12, note] = [await number(12).boundingBox(), await review.locator("[data-comment-id]").boundingBox()]
  expect(note!.y - line12!.y - line12!.height).toBeLessThan(line12!.height)
  await send("go", edit("第 1 段\n第二段\n第 3 段\n", `${paragraphs(20, "条")}第 1 段\n第二段\n`))
  expect(lastRequest()).toContain("regarding lines 8 through 12 of a.md: fix")

  await review.getByText("第 20 条").waitFor()
  await number(3, '[data-line-type="change-deletion"]').click()
  await comment("为何删去")
  await send("请说明")
  expect(lastRequest()).toContain("regarding line 23 of a.md: 为何删去")

  for (const name of chapters) writeFileSync(join(project, name), `${name} 的新稿\n`)
  await page.evaluate("dispatchEvent(new Event('focus'))")
  await review.getByRole("treeitem", { name: "章 0" }).waitFor({ state: "attached" })
  await review.getByRole("button", { name: "下一个文件" }).focus()
  for (const name of chapters.toSorted((a, b) => a.localeCompare(b))) {
    await page.keyboard.press("ArrowRight")
    await review.getByText(`${name} 的新稿`).waitFor()
  }
  expect(readFileSync(loads, "utf8")).toBe("loaded\n")
})
