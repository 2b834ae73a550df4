// Writing a paper in the real window, with the local services and a real TeX.

import { mkdirSync, writeFileSync } from "node:fs"
import { dirname, join } from "node:path"
import { expect, test } from "vitest"
import * as z from "zod/mini"
import { ask, logOf } from "#test/app/shell/bridge.ts"
import type { Desk } from "#test/desk.ts"
import { dropFiles } from "#test/drop.ts"
import { openEditor } from "#test/local/editor.ts"
import { texTest } from "#test/local/tex.ts"
import { shareDesk } from "#test/shared.ts"

const sharedDesk = shareDesk()

const withID = z.object({ value: z.object({ id: z.string() }) })

const PAPER =
  "\\documentclass{ctexart}\n\\begin{document}\n引言\\newpage\n方法\\newpage\n绿地可以降温\n\n\\end{document}"

/**
 * The included chapter does not exist yet. It arrives with the dropped folder, before the first
 * compilation.
 */
const MAIN = "\\documentclass{ctexart}\n\\begin{document}\n绿地可以降温。\\newpage\n\\input{章/方法}\n\\end{document}"

texTest("a paper can be written and compiled, repaired by the agent, and is still open after a restart", async () => {
  const desk = await sharedDesk()
  const { page } = desk
  // Locators are looked up when they are used, so they can be made before the editor is on the
  // page.
  const { canvas, source, pdf, button } = partsOf(desk)
  desk.model.say("好")
  await desk.send("开始写论文")
  await page.getByText("好", { exact: true }).waitFor()
  await press(desk, "我的文档", "新建 LaTeX 项目")
  await page.getByRole("textbox", { name: "名称" }).fill("绿地")
  await page.getByRole("radio", { name: "XeLaTeX" }).check()
  await press(desk, "创建")
  // The text below goes to whatever has the focus, so the test waits until that is the editor.
  await source.and(page.locator(":focus")).waitFor()
  await page.keyboard.insertText("绿地")
  await expect.poll(() => source.locator(".cm-activeLine").textContent()).toBe("绿地")
  // `textContent` joins the lines without breaks. The cursor of a new project therefore stands
  // between the first heading and the end of the document.
  expect(await source.textContent()).toContain("\\section{引言}绿地\\end{document}")
  const projects = await ask(page, "quorvel.latex.projects", { offset: 0, limit: 1 })
  const projectID = (projects.ok && projects.value[0]?.id) || ""

  await source.click()
  await page.keyboard.press("Control+a")
  await page.keyboard.insertText(MAIN)

  // Dropped by the browser itself, because a synthetic event has no file system entries.
  const dropped = { "章/方法.tex": "\\section{方法}\n\n权重取距离的倒数\n", "章/.DS_Store": "", "章/表/a.csv": "1" }
  for (const [path, text] of Object.entries(dropped)) {
    mkdirSync(dirname(join(desk.home, path)), { recursive: true })
    writeFileSync(join(desk.home, path), text)
  }
  await dropFiles(canvas.locator("aside"), join(desk.home, "章"))
  await canvas.getByText("已上传 2 个").waitFor()
  // The first upload must be over before the same folder is dropped again, so that its files are
  // already there.
  await canvas.getByRole("progressbar").waitFor({ state: "detached" })
  await dropFiles(canvas.locator("aside"), join(desk.home, "章"))
  // One message for each of the two files that the first drop has uploaded.
  await expect.poll(() => canvas.getByText("已有同名文件").count()).toBe(2)

  await button("分屏").click()
  await button("编译").first().click()
  // Compiling with the button returns the focus to the editor.
  await source.and(page.locator(":focus")).waitFor()
  await pdf.getByText("绿地可以降温").waitFor()
  // PDF.js appends such an element to measure a letter. A scroll bar during that moment would shift the tabs.
  const bar = await page.evaluate(`{
    const letter = Object.assign(document.createElement("div"), { textContent: "X", style: "position: absolute" })
    document.body.append(letter)
    const width = innerWidth - document.documentElement.clientWidth
    letter.remove()
    width
  }`)
  // The two widths differ by the width of a scroll bar, so zero means that none appeared.
  expect(bar).toBe(0)
  // The chapter is at the end of the PDF and has to be in view to be clicked.
  await pdf.evaluate((scroller) => scroller.scrollTo(0, scroller.scrollHeight))
  const word = pdf.getByText("权重取距离的倒数")
  // A double click in the PDF leads to the source: the editor changes to the chapter and puts the
  // cursor on the same sentence.
  await word.dblclick()
  await canvas.getByTitle("章/方法.tex").waitFor()
  await expect.poll(() => source.locator(".cm-activeLine").textContent()).toBe("权重取距离的倒数")
  await button("定位到 PDF").click()
  const mark = await pdf.locator('[data-slot="mark"]').boundingBox()
  const text = await word.boundingBox()
  // The mark and the word overlap vertically if each begins above the end of the other. Without a
  // box, the expression is null and the check fails.
  expect(mark && text && mark.y < text.y + text.height && text.y < mark.y + mark.height).toBe(true)

  await source.getByText("权重取距离的倒数").click()
  await page.keyboard.press("End")
  await page.keyboard.insertText("\\foo")
  await page.keyboard.press("Control+s")
  await canvas.getByText("章/方法.tex 第 3 行").waitFor()

  const files = await ask(page, "quorvel.latex.files", projectID)
  // The version is read from the file list after the last edit, because the suggestion has to name
  // the version it is based on.
  const { path, version } = (files.ok && files.value.find(({ name }) => name === "方法.tex")) || {}
  // The offsets count characters: the heading has 12, two line breaks make 14, and the sentence of
  // 8 ends at 22. The four characters of \foo reach to 26.
  const repair = {
    path,
    expected_version: version,
    start: 22,
    end: 26,
    old_text: "\\foo",
    new_text: "，并按行标准化"
  }
  const operations = [{ operation: "replace_latex_range", arguments: repair }]
  desk.model.say({ call: "quorvel_latex_edit", with: { project_id: projectID, operations } }, "请看建议")
  await button("让助手修复").click()
  await page.getByText("请看建议").waitFor()
  // The request for help must contain the message of TeX itself.
  expect(JSON.stringify(desk.model.requests.at(-1))).toContain("Undefined control sequence")
  await button("接受").click()
  // The new words can appear in the PDF only after the accepted suggestion has been compiled.
  await pdf.getByText("并按行标准化").waitFor()

  await source.click()
  await page.keyboard.press("Control+End")
  await page.keyboard.insertText("最后一句")
  await canvas.getByText("已保存").waitFor()
  // Restarting ends the old page, which is why the lines below read `desk.page` again instead of
  // using the locators from above.
  await desk.restart()
  await desk.page.getByText("请看建议").waitFor()
  // The chapter and the PDF are still scrolled to where the user has left them.
  await partsOf(desk).source.getByText("并按行标准化最后一句").waitFor()
  await partsOf(desk).pdf.getByText("绿地可以降温").waitFor()

  // The split view of source and PDF has hidden the sidebar.
  await desk.page.getByRole("tab", { name: "我的文档" }).click()
  await press(desk, "项目选项", "重命名")
  await desk.page.getByRole("textbox", { name: "名称" }).fill("终稿")
  await press(desk, "保存")
  const tab = desk.page.getByRole("tab", { name: "终稿" })
  await tab.waitFor()
  // The names are clicked in turn: the menu of the project, its item, and the confirmation.
  await press(desk, "项目选项", "删除", "移到回收站")
  await tab.waitFor({ state: "detached" })
  await press(desk, "更多操作", "回收站", "恢复项目")
  await desk.page.getByText("已恢复“终稿”").waitFor()
  await press(desk, "关闭")
  await desk.page.getByRole("button", { name: /^终稿/ }).click()
  // Names the chapter explicitly, so the check below reads the file that holds the repaired
  // sentence.
  await showProject(desk, projectID, path)
  await expect.poll(() => partsOf(desk).source.textContent()).toContain("权重取距离的倒数，并按行标准化最后一句")

  const stored = () => desk.page.evaluate<string>("JSON.stringify(localStorage)")
  // The typed words are also kept in the browser's storage. Without this check, their absence
  // after the deletion would prove nothing.
  expect(await stored()).toContain("最后一句")
  await desk.page.getByRole("tab", { name: "我的文档" }).click()
  await press(desk, "项目选项", "删除", "移到回收站")
  // The second 永久删除 is the button of the confirmation, which `press` reaches because it takes the
  // last match.
  await press(desk, "更多操作", "回收站", "永久删除", "永久删除")
  await desk.page.getByText("已永久删除“终稿”").waitFor()
  expect(await stored()).not.toContain("最后一句")
  // The confirmation must be gone first, or the next click could meet the wrong dialog.
  await desk.page.getByRole("dialog", { name: "永久删除这个项目？" }).waitFor({ state: "detached" })
  await press(desk, "关闭")
})

test("no typed letter is lost or doubled by an input method, a second author, undo, or killed services", async () => {
  const desk = await sharedDesk()
  const { app, page } = desk
  desk.model.say("好")
  await desk.send("开始写论文")
  await page.getByText("好", { exact: true }).waitFor()
  const project = { product: "latex", action: "create", title: "气候", engine: "xelatex" } as const
  const projectID = withID.parse(await ask(page, "quorvel.manageProject", project)).value.id
  const read = () => ask(page, "quorvel.latex.read", projectID, "main.tex")
  const isStored = (content: string) => expect.poll(read).toMatchObject({ value: { content } })

  function killServices() {
    // Each start of the services adds a line to the log, so the last match is the process that
    // runs now. The test kills it twice.
    const [, pid] = [...logOf(app.userData, "local").matchAll(/ready \{ pid: (\d+)/g)].at(-1) ?? []
    process.kill(Number(pid), "SIGKILL")
  }

  const ticket = await ask(page, "quorvel.latex.collaboration", withID.parse(await read()).value.id)
  // Narrows the result for the lines below, and stops the test here instead of at a confusing
  // later error.
  if (!ticket.ok) throw new Error("The colleague got no ticket")
  const peer = openEditor({ socketURL: ticket.value.url, token: ticket.value.token }, ticket.value.fileID)
  await peer.saved()
  peer.shared.delete(0, peer.shared.length)
  // 𝑥 takes two UTF-16 units and the line ends with CRLF, so wrong counting of positions or line
  // breaks would show in the stored text.
  peer.shared.insert(0, "引言𝑥。\r\n")
  await peer.saved()

  const detail = JSON.stringify({ module: "latex", title: "LaTeX", workspaceIntent: "navigate", projectID })
  // The JSON is inserted into the script as an object literal. The page answers the event by
  // opening the project.
  await page.evaluate(`dispatchEvent(new CustomEvent("quorvel:tool-result", { detail: ${detail} }))`)
  // Editors that are hidden can still be in the document, so the locator is limited to the visible
  // one.
  const source = page.locator(".cm-content:not([aria-readonly])").filter({ visible: true })
  await source.click()
  await app.press("Control+Home")
  await app.compose("fang")
  // The colleague writes in the middle of an open composition. The input method must still replace
  // its own letters with 方法.
  peer.shared.insert(peer.shared.length, "同事的段落")
  await source.getByText("同事的段落").waitFor()
  await app.compose("fangfa", "方法")
  await isStored("方法引言𝑥。\r\n同事的段落")
  // Undo concerns the user's own edit, and the colleague's paragraph stays.
  await app.press("Control+z")
  await isStored("引言𝑥。\r\n同事的段落")
  peer.close()

  for (const key of ["End", "ArrowLeft", "Shift+ArrowLeft"]) await app.press(key)
  await page.keyboard.insertText("𝑦")
  killServices()
  await app.type("abc")
  await page.getByText("已保存", { exact: true }).filter({ visible: true }).waitFor()
  await isStored("引言𝑦abc。\r\n同事的段落")

  // While the user types without a pause, the stored text is one that the page has never shown as saved.
  const burst = "0123456789".repeat(6)
  await page.keyboard.type(burst, { delay: 25 })
  killServices()
  await app.type("end")
  // The page is reloaded right after the last letter, with the services just killed, so the text
  // must survive both.
  await page.reload()
  // The editor is checked before the stored file: the page has to bring the unsent letters back
  // itself.
  await source.getByText(`引言𝑦abc${burst}end。`).waitFor()
  await isStored(`引言𝑦abc${burst}end。\r\n同事的段落`)
  expect(await page.getByRole("dialog").count()).toBe(0)
})

test("the agent's suggestions wait for the user while typing continues, and the user can undo those that the agent has accepted itself", async () => {
  const desk = await sharedDesk()
  const { app, page } = desk
  const { canvas, source, button } = partsOf(desk)
  const project = { product: "latex", action: "create", title: "遥感", engine: "xelatex" } as const
  const project_id = withID.parse(await ask(page, "quorvel.manageProject", project)).value.id
  const text = "引言。本文很新。\n方法。\n结论。本文很新。\n"
  // Saving over version 1 makes version 2, which the suggestion below gives as its base.
  await ask(page, "quorvel.latex.save", project_id, "main.tex", text, 1)
  const parameters = {
    project_id,
    path: "main.tex",
    content: "引言。本文很新。\n新增一行。\n方法。\n结论。\n",
    expected_version: 2
  }
  desk.model.say({ call: "quorvel_action", with: { name: "latex.write", parameters } }, "请看建议")
  await desk.send("精简全文")
  await page.getByText("请看建议", { exact: true }).waitFor()
  await showProject(desk, project_id, "main.tex")
  const proposals = canvas.locator("[data-review-id]").filter({ visible: true })
  await expect.poll(() => proposals.count()).toBe(2)
  // Undoing the turn in the conversation withdraws its suggestions, and redoing it brings them
  // back.
  await desk.send("/undo")
  await expect.poll(() => proposals.count()).toBe(0)
  await desk.send("/redo")
  await expect.poll(() => proposals.count()).toBe(2)
  const stored = () => ask(page, "quorvel.latex.read", project_id, "main.tex")
  // Suggestions leave the stored file as it was until they are accepted.
  expect(await stored()).toMatchObject({ value: { content: text } })

  // Type where the suggested line would be inserted, and delete the sentence that the agent wants to remove too.
  await source.getByText("方法。").click()
  await app.press("Home")
  await app.type("ab")
  await app.press("Control+End")
  // The text ends with a line break, so one step left puts the cursor behind the last sentence.
  await app.press("ArrowLeft")
  // The loop runs once for each character, so five presses delete the sentence.
  for (const _ of "本文很新。") await app.press("Backspace")
  await expect.poll(() => canvas.locator("[data-conflict]").count()).toBe(1)
  await button("全部接受").click()
  // Accepting all is refused as a whole while one suggestion is in conflict, so the added line is
  // not inserted either.
  await page.getByText("本次未接受任何修改").waitFor()
  // Undo restores the deleted sentence and with it the text that the suggestion expects. The
  // letters ab remain.
  await app.press("Control+z")
  await button("全部接受").click()
  await expect.poll(() => proposals.count()).toBe(0)
  // The suggested line goes before the letters that were typed at the same place.
  const accepted = "引言。本文很新。\n新增一行。\nab方法。\n结论。\n"
  await expect.poll(stored).toMatchObject({ value: { content: accepted } })

  // The range from 0 to 3 covers 引言。, so the text expected below is `accepted` without its first
  // three characters.
  const insertion = { path: "main.tex", expected_version: 1, start: 0, end: 3, old_text: "引言。", new_text: "" }
  const operations = [{ operation: "replace_latex_range", arguments: insertion }]
  desk.model.say({ call: "quorvel_latex_edit", with: { project_id, operations } }, "有建议")
  await desk.send("删去引言二字")
  await page.getByText("有建议", { exact: true }).waitFor()
  // The id of the suggestions is made by the application, and the scripted model can name it only
  // if the test reads it first.
  const batch_id = /native-[\da-f-]{36}/.exec(JSON.stringify(await ask(page, "quorvel.latex.pending", project_id)))?.[0]
  const accept = { name: "latex.accept", parameters: { project_id, batch_id } }
  desk.model.say({ call: "quorvel_action", with: accept }, "已接受")
  await desk.send("替我接受")
  await page.getByText("已接受", { exact: true }).waitFor()
  await expect.poll(stored).toMatchObject({ value: { content: accepted.slice(3) } })
  await desk.send("/undo")
  // Undo in the conversation does not touch changes that are already accepted. It says so and
  // names the file.
  await page.getByText("助手对这些 LaTeX 文件的修改没有撤回，请到论文里撤销或恢复：main.tex").first().waitFor()
  await source.getByText("结论。").click()
  // The editor's own undo takes back what the agent has accepted.
  await app.press("Control+z")
  await expect.poll(stored).toMatchObject({ value: { content: accepted } })
})

test("a deleted chapter is restored once, even if undo is pressed in two windows", async () => {
  const desk = await sharedDesk()
  const { app, page } = desk
  desk.model.say("好")
  await desk.send("开始写论文")
  await page.getByText("好", { exact: true }).waitFor()
  const project = { product: "latex", action: "create", title: "双窗", engine: "xelatex" } as const
  const projectID = withID.parse(await ask(page, "quorvel.manageProject", project)).value.id
  const text = "第一章\n第二章\n"
  await ask(page, "quorvel.latex.save", projectID, "main.tex", text, 1)
  const isStored = (content: string) =>
    expect.poll(() => ask(page, "quorvel.latex.read", projectID, "main.tex")).toMatchObject({ value: { content } })

  await showProject(desk, projectID, "main.tex")
  await partsOf(desk).source.getByText("第一章").click()
  await app.press("Control+a")
  await app.press("Delete")
  await isStored("")
  // The deleted text has to be in the stored undo history before the second window opens, because
  // that window shares the storage.
  await expect.poll(() => page.evaluate<string>(`localStorage["quorvel.latex.undo"]`)).toContain("第一章")

  const [session] = (await desk.client.session.list()).data
  await ask(page, "openSessionWindow", `/server/bG9jYWw/session/${session?.id}`)
  // A copy of the desk with another page is enough for the helpers, since they read nothing but
  // `page` from it.
  const other = { ...desk, page: await app.windowAt(1) }
  await other.page.getByText("好", { exact: true }).waitFor()
  await showProject(other, projectID, "main.tex")
  await partsOf(other).source.waitFor()
  await app.press("Control+z")
  await isStored(text)
  await partsOf(other).source.getByText("第一章").click()
  // The first window has already restored the chapter, so this undo must change nothing. A second
  // restoration would double the two lines.
  await other.page.keyboard.press("Control+z")
  // A letter typed afterwards shows when the second window has been stored, so the check cannot
  // pass on the older state.
  await other.page.keyboard.type("新")
  await isStored("第一章新\n第二章\n")
})

texTest("a tool call of the agent opens its file once, and not again when its card is drawn again", async () => {
  const desk = await sharedDesk()
  const { page, app } = desk
  const tabs = page.locator("[data-workspace-tab]")
  // Joins both conditions on one element, so it reads the tab that is selected at this moment.
  const selectedTab = () => tabs.and(page.locator('[aria-selected="true"]')).textContent()
  const pdf = page.locator('[data-slot="pdf-scroller"]').filter({ visible: true })
  const pdfTop = () => pdf.evaluate((scroller) => scroller.scrollTop)
  const lastAnswer = () => JSON.stringify(desk.model.requests.at(-1))
  async function create(title: string) {
    const made = await ask(page, "quorvel.manageProject", {
      product: "latex",
      action: "create",
      title,
      engine: "xelatex"
    })
    return z.object({ value: z.object({ id: z.string() }) }).parse(made).value.id
  }
  // Scripts the tool calls and the closing words, sends the prompt, and waits for those words,
  // which come after all the calls.
  async function turn(prompt: string, end: string, ...calls: { call: string; with: unknown }[]) {
    desk.model.say(...calls, end)
    await desk.send(prompt)
    await page.getByText(end, { exact: true }).waitFor()
  }
  const project_id = await create("绿地")
  const other = await create("附录")
  // The project can be replaced by the last argument, so the same helper can act on the second
  // project.
  const action = (name: string, more = {}, id = project_id) => ({
    call: "quorvel_action",
    with: { name, parameters: { project_id: id, ...more } }
  })
  const edit = (operation: string, given: object) => ({
    call: "quorvel_latex_edit",
    with: { project_id, operations: [{ operation, arguments: given }] }
  })

  // This save makes version 2, which the search for the PDF position has to give later.
  await ask(page, "quorvel.latex.save", project_id, "main.tex", PAPER, 1)
  // The first prompt of a draft is about the file that is open beside it.
  await page.getByText("我的文档").click()
  await page.getByText("绿地", { exact: true }).first().click()
  await page.locator(".cm-content").filter({ visible: true }).waitFor()
  await turn(
    "写入正文并编译",
    "已开始编译",
    { call: "quorvel_latex_current", with: {} },
    action("latex.compile"),
    action("latex.create_file", { path: "表.tex" }, other)
  )
  // One tab for each project: the compilation opens the first, and the new file opens the second.
  await expect.poll(() => tabs.count()).toBe(2)
  await page.getByRole("button", { name: "分屏", exact: true }).click()
  await pdf.getByText("引言").waitFor()
  expect(lastAnswer()).toMatch(/selected\W+true/)
  // The id of the compilation is in the results just sent to the model, and the next turn needs it
  // to find a place in that PDF.
  const job_id = /job_id\W+([\da-f-]{36})/.exec(lastAnswer())?.[1]

  // Three searches succeed. The pattern "(" in the next call is not a valid regular expression,
  // which gives the card its one failure among four.
  const finds = ["绿地", "方法", "引言"].map((pattern) => edit("find_latex_text", { pattern }))
  await turn(
    "结论在哪一页",
    "在第 3 页",
    ...finds,
    edit("find_latex_text", { pattern: "(", regex: true }),
    edit("locate_latex_pdf", { path: "main.tex", expected_version: 2, job_id, line: 5 })
  )
  await page.getByRole("button", { name: "搜索 LaTeX · 4 次，1 次失败", expanded: true }).waitFor()
  await pdf.getByText("绿地可以降温").waitFor()
  await expect.poll(pdfTop).toBeGreaterThan(300)

  // Moves the PDF away from where the tool has put it. If the call took effect again, the position
  // would change back.
  await pdf.evaluate((scroller) => scroller.scrollTo(0, 0))
  await tabs.filter({ hasText: "附录" }).click()
  await expect.poll(selectedTab).toContain("附录")
  // Leaves the conversation and returns with Control+1, so its cards are drawn a second time.
  await app.press("Control+t")
  await expect.poll(() => tabs.count()).toBe(0)
  await app.press("Control+1")
  await page.locator("[data-timeline-key]").first().waitFor()
  await expect.poll(selectedTab).toContain("附录")
  await tabs.filter({ hasText: "绿地" }).click()
  // The position, the number of tabs and the selected tab are still the user's own.
  expect([await pdfTop(), await tabs.count(), app.errors]).toEqual([0, 2, []])
})

/**
 * Finds the parts of the LaTeX editor on the desk's current page. Call it again after a restart or
 * for another window, because its locators belong to the page they were made from.
 */
function partsOf({ page }: Desk) {
  const canvas = page.locator('[data-component="latex-canvas"]')
  return {
    canvas,
    source: canvas.locator(".cm-content:not([aria-readonly])"),
    pdf: canvas.locator('[data-slot="pdf-scroller"]'),
    button: (name: string) => canvas.getByRole("button", { name, exact: true })
  }
}

/** Clicks buttons and menu items, one after the other. */
async function press({ page }: Desk, ...names: string[]) {
  for (const name of names) {
    const named = { name, exact: true }
    // The last match is taken because a dialog or menu opened later tends to follow the older
    // elements, which may have the same name.
    await page.getByRole("button", named).or(page.getByRole("menuitem", named)).last().click()
  }
}

/** Opens a project as the result of a tool does. */
const showProject = ({ page }: Desk, projectID: string, path?: string) =>
  page
    .locator("html")
    .evaluate(
      (root, detail) =>
        root.ownerDocument.defaultView.dispatchEvent(new CustomEvent("quorvel:tool-result", { detail })),
      { module: "latex", title: "LaTeX", workspaceIntent: "navigate", projectID, path }
    )
