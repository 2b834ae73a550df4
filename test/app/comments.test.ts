// Comments on lines of a file that changes before they are sent: the agent must get the paragraph that the user meant.

import { execFileSync } from "node:child_process"
import { readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { expect, test } from "vitest"
import { ask as askBridge } from "#test/app/shell/bridge.ts"
import type { Desk } from "#test/desk.ts"
import { shareDesk } from "#test/shared.ts"
import type { Reply } from "#test/stand-in/model.ts"

const sharedDesk = shareDesk()

const paragraph = (number: number) => `第 ${number} 段写的是绿地怎样影响城市的热岛。\n`
const paper = Array.from({ length: 40 }, (_, at) => paragraph(at + 1)).join("")
const preface = "前言一。\n前言二。\n前言三。\n前言四。\n前言五。\n"
const edit = (oldString: string, newString: string) => ({
  call: "edit",
  with: { filePath: "论文.md", oldString, newString }
})

/** Changes the file from outside, as another program would. */
function rewrite({ project }: Desk, change: (text: string) => string) {
  const path = join(project, "论文.md")
  writeFileSync(path, change(readFileSync(path, "utf8")))
}

const comeBack = ({ page }: Desk) => page.evaluate("dispatchEvent(new Event('focus'))")

const panelOf = ({ page }: Desk) => page.getByRole("region", { name: "更改与文件" })

async function openPanel(desk: Desk) {
  if (!(await panelOf(desk).isVisible())) await desk.page.getByRole("button", { name: "显示或隐藏侧面板" }).click()
}

async function openSource(desk: Desk, name: string) {
  const panel = panelOf(desk)
  await panel.locator("header").getByRole("button", { name: "打开文件" }).first().click()
  await panel.getByRole("treeitem", { name }).dblclick()
  await panel.getByText("源码").click()
}

async function write(desk: Desk, line: string, comment: string) {
  await panelOf(desk).locator(line).last().click()
  await panelOf(desk).getByRole("textbox", { name: "添加批注" }).fill(comment)
}

async function save(desk: Desk, comment: string) {
  await panelOf(desk).getByRole("textbox", { name: "添加批注" }).press("Enter")
  await panelOf(desk).locator("[data-comment-id]").getByText(comment).waitFor()
}

async function ask(desk: Desk, text: string, ...replies: Reply[]) {
  desk.model.say(...replies, `${text}：好了`)
  await desk.send(text)
  await desk.page.locator("main").getByText(`${text}：好了`).waitFor()
}

/** The texts of the newest prompt to the model. Each comment is a text of its own. */
const sentTexts = ({ model }: Desk): string[] =>
  model.requests
    .at(-1)
    ?.body.messages.at(-1)
    .content.map(({ text }: { text: string }) => text)

test("a comment is sent with its paragraph, even if the agent has inserted text above it", async () => {
  const desk = await sharedDesk({ "论文.md": paper })
  await ask(desk, "你好")
  await openPanel(desk)
  await openSource(desk, "论文.md")
  const commented = Promise.withResolvers<void>()
  desk.model.say([{ wait: commented.promise }, edit(paragraph(1), preface + paragraph(1))], "前言写好了", "缩短了")
  await desk.send("写前言")
  await write(desk, '[data-column-number="12"]', "太长")
  await save(desk, "太长")
  await desk.send("请照批注改")
  await desk.page.getByText("请照批注改").waitFor()
  commented.resolve()
  await desk.page.locator("main").getByText("缩短了").waitFor()
  expect(sentTexts(desk)[1]).toContain("regarding line 17 of 论文.md: 太长")
  expect(sentTexts(desk)[3]).toContain(`17: ${paragraph(12)}`)

  // A reverted message brings its comments back.
  await desk.send("/undo")
  await desk.editor.getByText("请照批注改").waitFor()
  rewrite(desk, (text) => preface + text)
  desk.model.say("又缩短了")
  await desk.editor.press("Enter")
  await desk.page.locator("main").getByText("又缩短了").waitFor()
  expect(sentTexts(desk)[1]).toContain("regarding line 22 of 论文.md: 太长")
})

test("a comment stays with its paragraph when the file changes in the background or while the app is closed, and says if the paragraph is gone", async () => {
  const desk = await sharedDesk({ "论文.md": paper, "提纲.md": "# 提纲\n" })
  await ask(desk, "你好")
  await openPanel(desk)
  await openSource(desk, "论文.md")
  await write(desk, '[data-column-number="20"]', "有出处吗")
  await save(desk, "有出处吗")
  await write(desk, '[data-column-number="12"]', "太长")
  await desk.page.reload()
  await expect.poll(() => panelOf(desk).getByRole("textbox", { name: "添加批注" }).inputValue()).toBe("太长")
  await openSource(desk, "提纲.md")
  rewrite(desk, (text) => preface + text)
  await comeBack(desk)
  await openSource(desk, "论文.md")
  await panelOf(desk).getByText("第 17 行", { exact: true }).waitFor()
  await save(desk, "太长")

  await desk.app.close()
  rewrite(desk, (text) => preface + text.replace(paragraph(20), ""))
  await desk.restart()
  await panelOf(desk).getByText("源码").click()
  await panelOf(desk).getByText("第 22 行", { exact: true }).waitFor()
  await panelOf(desk).getByText("原文已改动或删除").waitFor()
  await openSource(desk, "提纲.md")
  rewrite(desk, (text) => preface + text)
  await ask(desk, "请照批注改")
  const notes = sentTexts(desk).join("\n")
  expect(notes).toContain("regarding line 27 of 论文.md: 太长")
  expect(notes).toContain(`27: ${paragraph(12)}`)
  expect(notes).toMatch(/regarding this file of 论文.md: 有出处吗\n.*no longer in 论文.md.*\n\n第 20 段/)
})

test("a comment on the last turn's changes finds its lines in a file that was edited since, and quotes removed ones", async () => {
  const desk = await sharedDesk({ "论文.md": paper })
  await ask(desk, "改一处", edit(paragraph(12), "改过的一段。\n"))
  rewrite(desk, (text) => preface + text)
  await openPanel(desk)
  await desk.page.getByRole("tab", { name: "更改" }).click()
  await panelOf(desk).getByText("改过的一段。").waitFor()
  await write(desk, '[data-column-number="12"][data-line-type="change-addition"]', "太短")
  await save(desk, "太短")
  await write(desk, '[data-column-number="12"][data-line-type="change-deletion"]', "恢复这句")
  await save(desk, "恢复这句")
  await ask(desk, "请照批注改")
  const notes = sentTexts(desk).join("\n")
  expect(notes).toContain("regarding line 17 of 论文.md: 太短")
  expect(notes).toContain("17: 改过的一段。")
  expect(notes).toMatch(/regarding line 17 of 论文.md: 恢复这句\n.*no longer in 论文.md.*\n\n第 12 段/)
})

test("a comment is shown in every window with its file, and disappears from all of them when it is sent", async () => {
  const desk = await sharedDesk({ "论文.md": paper })
  await ask(desk, "你好")
  await openPanel(desk)
  await openSource(desk, "论文.md")
  const [session] = (await desk.client.session.list()).data
  await askBridge(desk.page, "openSessionWindow", `/server/bG9jYWw/session/${session?.id}`)
  const second = { ...desk, page: await desk.app.windowAt(1) }
  await panelOf(second).getByText("源码").click()
  await write(second, '[data-column-number="12"]', "太长")
  await save(second, "太长")
  await panelOf(desk).locator("[data-comment-id]").getByText("太长").waitFor()
  await ask(desk, "请照批注改")
  expect(sentTexts(desk)[1]).toContain("regarding line 12 of 论文.md: 太长")
  await expect.poll(() => panelOf(second).locator("[data-comment-id]").count()).toBe(0)
})

test("a comment on the last turn's changes stays open while the next turn runs, and after a restart with the folder under git", async () => {
  const desk = await sharedDesk({ "论文.md": paper, "提纲.md": "# 提纲\n" })
  const first = Promise.withResolvers<void>()
  const second = Promise.withResolvers<void>()
  desk.model.say(edit(paragraph(12), "改过的一段。\n"), [{ wait: first.promise }, "改好了"])
  desk.model.say(
    [{ wait: second.promise }, { call: "write", with: { filePath: "摘要.md", content: "绿地" } }],
    "写好了"
  )
  await desk.send("改一处")
  await desk.page.locator("main").getByText("改过的一段").first().waitFor()
  await openPanel(desk)
  await desk.page.getByRole("tab", { name: "更改" }).click()
  await panelOf(desk).getByText("改过的一段。").waitFor()
  await desk.send("写摘要")
  await panelOf(desk).locator('[data-column-number="12"][data-line-type="change-addition"]').click()
  const comment = () => panelOf(desk).getByRole("textbox", { name: "添加批注" })
  await comment().and(desk.page.locator(":focus")).waitFor()
  await desk.app.type("这里")
  first.resolve()
  await desk.page.locator("main").getByText("改好了").waitFor()
  await desk.app.type("要补")
  second.resolve()
  await desk.page.locator("main").getByText("写好了").waitFor()
  await desk.app.type("引用")
  expect(await comment().inputValue()).toBe("这里要补引用")
  expect(await desk.editor.innerText()).toBe("")

  const git = ["-c", "user.name=林", "-c", "user.email=lin@example.org"]
  for (const command of [
    ["init", "-q"],
    ["add", "论文.md", "提纲.md"],
    ["commit", "-qm", "初稿"]
  ])
    execFileSync("git", [...git, ...command], { cwd: desk.project })
  await desk.restart()
  expect(await comment().inputValue()).toBe("这里要补引用")
  await comment().press("Enter")
  await desk.page.locator("main").getByText("这里要补引用").waitFor()
  await panelOf(desk).getByRole("region", { name: "摘要.md" }).waitFor()
})
