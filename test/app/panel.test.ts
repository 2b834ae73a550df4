// The panel beside the conversation, in the built application: files, previews, changes and terminals.

import { execFileSync } from "node:child_process"
import { once } from "node:events"
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs"
import { type AddressInfo, createServer } from "node:net"
import { join } from "node:path"
import type { Page } from "playwright-core"
import { expect, onTestFinished, test } from "vitest"
import { ask } from "#test/app/shell/bridge.ts"
import { openDesk } from "#test/desk.ts"
import { shareDesk } from "#test/shared.ts"
import type { Reply } from "#test/stand-in/model.ts"

/**
 * With bash, the prompt ends in $ or #, which the terminal test waits for.
 */
const sharedDesk = shareDesk({ config: { shell: "bash" } })

/** Does nothing if the panel is still open from an earlier test. */
async function openSidePanel(page: Page) {
  if (!(await page.locator("#review-panel").isVisible()))
    await page.getByRole("button", { name: "显示或隐藏侧面板" }).click()
}

const write = { call: "write", with: { filePath: "a.tex", content: "\\section{引言}" } }

/**
 * Read without an encoding, so the result is a buffer and a saved copy can be compared byte by
 * byte.
 */
const sample = (name: string) => readFileSync(new URL(`../../renderer/test/files/${name}`, import.meta.url))

const lines = Array.from(
  { length: 500 },
  (_, index) => `第 ${index + 1} 行${"，绿地降温".repeat(index < 200 ? 20 : 0)}`
).join("\n")

/**
 * Each paragraph ends with a line break, also the last one: paragraphs(2) gives "第 1 段\n第 2 段\n".
 * Edits can therefore replace whole lines.
 */
const paragraphs = (count: number, word = "段") =>
  Array.from({ length: count }, (_, at) => `第 ${at + 1} ${word}\n`).join("")

test("files open beside the conversation, and their tabs, comments and scroll positions survive a reload", async () => {
  const desk = await sharedDesk({ "x.md": "# 绿地", "y.md": "# 热岛", "章节/方法.tex": lines })
  const { app, page } = desk
  const panel = page.getByRole("region", { name: "更改与文件" })
  const filter = panel.getByRole("combobox")
  const source = panel.locator(".file-source > [data-scrollable]")
  const row = (name: string) => panel.getByRole("treeitem", { name })
  const tab = (name: string) => panel.getByRole("tab", { name })
  // Lists the tabs in their order, with a question mark after a temporary one.
  const tabs = () =>
    page.evaluate<string[]>(`[...document.querySelectorAll("#review-panel [role=tab] [data-component=file-visual]")]
      .map((tab) => tab.textContent + ("temporary" in tab.dataset ? "?" : ""))`)
  desk.model.say("好的", "已改")
  await desk.send("你好")
  await page.locator("main").getByText("好的").waitFor()

  await openSidePanel(page)
  await panel.locator("header").getByRole("button", { name: "打开文件" }).first().click()
  await row("x.md").click()
  await row("y.md").click()
  // A single click opens a temporary tab, and the next one reuses it, so x.md is gone. The double
  // click below makes y.md permanent.
  await expect.poll(tabs).toEqual(["y.md?"])
  await tab("y.md").dblclick()
  await filter.fill("x.m")
  await filter.press("Enter")
  await expect.poll(tabs).toEqual(["y.md", "x.md"])

  // The column at the panel's edge takes the place of the list beside the preview.
  await app.press("Control+\\")
  await filter.waitFor({ state: "detached" })
  await app.press("Control+\\")
  await filter.waitFor()

  // The button first switches from a file to the changes, and only then closes the panel.
  const changes = page.getByRole("button", { name: "更改", exact: true })
  await changes.click()
  await panel.getByRole("tab", { name: "更改", selected: true }).waitFor()
  await changes.click()
  await panel.waitFor({ state: "detached" })
  await openSidePanel(page)
  await tab("x.md").click()
  await page.keyboard.press("Control+Shift+r")
  await page.locator('main [role="textbox"]:focus').waitFor()
  await openSidePanel(page)

  // Both positions are measured before the drag, because the tabs move during it.
  const from = (await tab("x.md").boundingBox())!
  const to = (await tab("y.md").boundingBox())!
  await page.mouse.move(from.x + 20, from.y + 10)
  await page.mouse.down()
  // Moves in twelve steps, so that the page sees a drag and not a single jump.
  await page.mouse.move(to.x + 10, to.y + 10, { steps: 12 })
  // y.md has to make room to the right before the button is released; a drop before that could
  // leave the old order.
  await expect.poll(async () => (await tab("y.md").boundingBox())!.x).toBeGreaterThan(to.x + 40)
  await page.mouse.up()
  await expect.poll(tabs).toEqual(["x.md", "y.md"])

  await filter.press("Escape")
  await row("章节").click()
  await row("方法.tex").dblclick()
  await panel.getByText("第 1 行，").waitFor()
  // Scroll in steps, because the height of a wrapped paragraph is known only once it was drawn.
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

  // Waits for the load event from before the reload starts; a wait begun afterwards could miss it.
  await Promise.all([page.waitForEvent("load"), page.evaluate("location.reload()")])
  await expect.poll(tabs).toEqual(["x.md", "y.md", "方法.tex"])
  await panel.getByText("第 300 行", { exact: true }).waitFor()
  await row("方法.tex").dragTo(desk.editor)
  await desk.editor.getByText("方法.tex").waitFor()

  // A click on the comment's chip opens the preview of its file, and the comment in it.
  await tab("y.md").click()
  // y.md opens as a formatted preview, and the line numbers to comment on are in its source.
  await panel.getByText("源码").click()
  await panel.locator('[data-column-number="1"]').click()
  await panel.getByRole("textbox").fill("换个标题")
  // The comment hasn't been submitted yet. Leaving the tab and returning must keep the unfinished
  // text.
  await tab("x.md").click()
  await tab("y.md").click()
  await panel.getByText("源码").click()
  expect(await panel.getByRole("textbox").inputValue()).toBe("换个标题")
  await panel.getByRole("textbox").focus()
  await page.keyboard.press("Enter")
  // Another file has to be in front, or the click on the chip would have nothing to bring back.
  await tab("方法.tex").click()
  await page.locator('[data-component="session-panel"]').getByText("换个标题").click()
  await panel.getByText("换个标题").waitFor()

  await tab("方法.tex").click()
  // Two ways to close a tab: the middle button closes x.md, which is in the background, and the
  // shortcut closes 方法.tex, which is in front. The remaining y.md must then get the focus, so that
  // the keyboard still has a place to act.
  await tab("x.md").click({ button: "middle" })
  await app.press("Control+w")
  await expect.poll(tabs).toEqual(["y.md"])
  await tab("y.md").and(page.locator(":focus")).waitFor()

  // The workbench's panel replaces this one, which comes back afterwards.
  await page.getByRole("navigation").getByRole("button", { name: "对话中的文件" }).click()
  await panel.waitFor({ state: "detached" })
  await page.getByRole("button", { name: "显示或隐藏侧面板" }).click()
  await tab("y.md").waitFor()
  expect(app.errors).toEqual([])
})

test("changes can be commented line by line, and the comments are sent with the next prompt", async () => {
  // Thirty files with the same name in different folders: only the folder tells them apart.
  const chapters = Array.from({ length: 30 }, (_, at) => `章 ${at}/稿.md`)
  const files = { "a.md": paragraphs(500), ...Object.fromEntries(chapters.map((name) => [name, "旧稿\n"])) }
  const desk = await sharedDesk(files)
  const { page, project, model, client } = desk
  // The identity is passed with each command, so commits work on a computer where git has none
  // configured.
  const git = (...args: string[]) =>
    execFileSync("git", ["-c", "user.name=林", "-c", "user.email=lin@example.org", ...args], { cwd: project })
  const review = page.locator('[data-component="session-review-panel"]')
  // A line number can stand in a comparison twice, once for the old text and once for the new;
  // last() takes the later one. The optional type selects one kind of line, such as a deletion.
  const number = (line: number, type = "") => review.locator(`[data-column-number="${line}"]${type}`).last()
  const lastRequest = () => JSON.stringify(model.requests.at(-1))
  // The closing answer repeats the prompt's text, so the wait can't be satisfied by the answer to
  // an earlier prompt. Replies given by the caller come first, such as an edit.
  async function send(text: string, ...replies: Reply[]) {
    model.say(...replies, `${text}：好了`)
    await desk.send(text)
    await page.locator("main").getByText(`${text}：好了`).waitFor()
  }
  // Waits for the saved comment and not just for the key press, since a prompt sent too early
  // would go without it.
  async function comment(text: string) {
    await review.getByRole("textbox", { name: "添加批注" }).fill(text)
    await page.keyboard.press("Enter")
    await review.locator("[data-comment-id]").getByText(text).waitFor()
  }
  // Scrolls to the end again and again, because the height may still grow while lines are drawn.
  // Then it returns to the top, where the next steps look for low line numbers.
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
  // The old text is unique in the file: "第 12 段" doesn't contain "第 2 段", because a space follows
  // "第".
  await send("改第二段", edit("第 2 段\n", "第二段\n"))
  await openSidePanel(page)
  await page.getByRole("tab", { name: "更改" }).click()
  await review.getByRole("button", { name: "显示全部行" }).click()
  await seeLine500()

  await send("谢谢")
  // The plugin adds a line to this file whenever it is loaded. The file lies in the home folder,
  // outside the project, so it can't appear among the changes under test.
  const loads = join(desk.home, "loads.txt")
  mkdirSync(join(project, ".kestrune/plugin"), { recursive: true })
  writeFileSync(
    join(project, ".kestrune/plugin/count.js"),
    `import { appendFileSync } from "node:fs"
    export default async () => (appendFileSync(${JSON.stringify(loads)}, "loaded\\n"), {})`
  )
  const comparisons = async () => {
    // Each comparison's name ends in "的更改", so the button is found whichever one is selected. The
    // menu must be gone before the function returns, because it is polled and the next round opens
    // it again.
    await review.getByRole("button", { name: /的更改$/ }).click()
    const names = await page.getByRole("option").allInnerTexts()
    await page.keyboard.press("Escape")
    await page.getByRole("option").first().waitFor({ state: "detached" })
    return names
  }
  // Disposing of the instance lets the next one load the plugin just written. The repository is
  // created right after that, and the count at the test's end shows that none of the later git
  // commands caused another load.
  await client.instance.dispose()
  git("init")
  await expect.poll(async () => (await client.vcs.get()).data.branch).toBeDefined()
  // Before the first commit there is nothing to compare with: every file would count as new.
  expect(await comparisons()).toEqual(["助手最近的更改"])
  git("add", ".")
  git("commit", "-m", "初稿")
  // The commit gives uncommitted changes something to be compared with; the new branch below adds
  // the comparison with the branch it came from.
  await expect.poll(comparisons).toEqual(["未提交的更改", "助手最近的更改"])
  git("switch", "-c", "改写")
  await expect.poll(comparisons).toEqual(["未提交的更改", "本分支的更改", "助手最近的更改"])

  await send("改中间", edit("第 250 段\n", "中间一段\n"))
  await review.getByText("已修改").waitFor()
  await seeLine500()

  // Dragged upwards, from 12 to 8, but the comment must still name the lines in ascending order.
  await number(12).dragTo(number(8))
  await comment("fix")
  await page.reload()
  await review.getByText("第 8–12 行").waitFor()
  const isBelowItsLines = async () => {
    const line12 = await number(12).boundingBox()
    const note = await review.locator("[data-comment-id]").boundingBox()
    return line12 && note && note.y - line12.y < 2 * line12.height
  }
  await expect.poll(isBelowItsLines).toBe(true)
  await send("go", edit("第 1 段\n第二段\n第 3 段\n", `${paragraphs(20, "条")}第 1 段\n第二段\n`))
  expect(lastRequest()).toContain("regarding lines 8 through 12 of a.md: fix")

  await review.getByText("第 20 条").waitFor()
  await number(3, '[data-line-type="change-deletion"]').click()
  await comment("为何删去")
  await send("请说明")
  expect(lastRequest()).toContain("regarding line 23 of a.md: 为何删去")

  // These files change without the agent. The focus event stands for the user's return to the
  // window, upon which the list is expected to be up to date.
  for (const name of chapters) writeFileSync(join(project, name), `${name} 的新稿\n`)
  await page.evaluate("dispatchEvent(new Event('focus'))")
  await review.getByRole("treeitem", { name: "章 0" }).waitFor({ state: "attached" })
  await review.getByRole("button", { name: "下一个文件" }).focus()
  // Expects the files in the order of their numbers: 章 2 comes before 章 10, unlike in a plain sort
  // of the names. Each new text contains its folder's name, so a file shown earlier can't satisfy
  // the wait.
  for (const name of chapters) {
    await page.keyboard.press("ArrowRight")
    await review.getByText(`${name} 的新稿`).waitFor()
  }
  await review.getByRole("button", { name: "打开文件" }).press("Enter")
  await page.getByRole("tab", { name: "稿.md" }).and(page.locator(":focus")).waitFor()
  // One line means one load: neither the new repository, nor the commit, nor the change of branch
  // has started the plugin again.
  expect(readFileSync(loads, "utf8")).toBe("loaded\n")
})

test("a terminal accepts Chinese from an input method and from the context menu, holds multi-line pastes back after a change of tab, and survives a restart", async () => {
  const desk = await sharedDesk()
  const screen = () => desk.page.locator(".xterm-rows").innerText()
  const tabs = () => desk.page.locator("#terminal-panel").getByRole("tab")
  // True when the last thing on the screen is a prompt. Typing before that could mix with the
  // output of the previous command.
  const prompted = () => expect.poll(screen).toMatch(/[$#]\s*$/)
  const exists = (name: string) => existsSync(join(desk.project, name))
  const { page } = desk
  desk.model.say("好")
  await desk.send("你好")
  await page.getByText("好", { exact: true }).waitFor()
  await page.locator('[data-component="shell-navigation"] button[data-icon="console"]').click()
  await prompted()

  await page.keyboard.type("touch ")
  await desk.app.compose("lvdi", "绿地")
  // The text must appear on the command line first, and only the Enter key below may run it.
  await expect.poll(screen).toContain("touch 绿地")
  await page.keyboard.press("Enter")
  await expect.poll(() => exists("绿地")).toBe(true)
  await prompted()

  await page.evaluate(`navigator.clipboard.writeText("touch 湿地")`)
  await page.locator(".xterm").click({ button: "right" })
  await desk.app.frame.getByRole("menuitem", { name: "粘贴", exact: true }).click()
  await expect.poll(screen).toContain("touch 湿地")
  await page.keyboard.press("Enter")
  await expect.poll(() => exists("湿地")).toBe(true)
  await prompted()

  await page.keyboard.press("Control+Shift+`")
  await tabs().nth(1).waitFor()
  await tabs().first().click()
  // The paste below goes to document.activeElement, so the terminal that is now in front must have
  // the focus first.
  await page.locator('[data-status="open"] textarea:focus').waitFor({ state: "attached" })
  // The doubled backslashes survive this template, so the page's own string holds a real escape
  // character and a real line break.
  await page.evaluate(`{
    const clipboardData = new DataTransfer()
    clipboardData.setData("text/plain", "touch a\\x1b[201~\\ntouch b")
    document.activeElement.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true }))
  }`)
  await expect.poll(screen).toContain("touch b")
  // The copied text contained the escape sequence that ends a paste, which must not run the rest as a command.
  expect(await screen()).toContain("touch a[201~")
  // The text is on the screen but no file exists, so the line break in it hasn't started the first
  // command. After Enter both commands run, and the first creates a file whose name includes the
  // harmless rest of the sequence.
  expect(exists("a[201~")).toBe(false)
  await page.keyboard.press("Enter")
  await expect.poll(() => exists("a[201~") && exists("b")).toBe(true)

  const labels = await tabs().allInnerTexts()
  await desk.restart()
  await prompted()
  expect(await tabs().allInnerTexts()).toEqual(labels)
})

test("the panel lists the files that a conversation has created, and previews them without running scripts or using the network", async () => {
  // Counts connections and not requests, because a preconnect opens a connection without asking
  // for anything.
  let connections = 0
  const outside = createServer((socket) => {
    connections++
    socket.destroy()
  }).listen(0, "127.0.0.1")
  onTestFinished(() => void outside.close())
  await once(outside, "listening")
  const address = `http://127.0.0.1:${(outside.address() as AddressInfo).port}`
  // Tries several ways out of the preview: a preconnect, a style import, an image, and a script
  // that would replace the text and the window's title. If the script ran, the heading would
  // disappear.
  const content = `<link rel="preconnect" href="${address}"><style>@import "${address}/a.css";</style>
    <h1>原样</h1><img src="${address}/a.png"><script>document.body.textContent = top.document.title = "夺"</script>`

  const desk = await sharedDesk({
    "page.html": content,
    "数据.xlsx": sample("table.xlsx"),
    "论文.pdf": sample("no-fonts.pdf")
  })
  const { page } = desk
  const panel = page.locator('[data-component="files-panel"]')
  const rows = () => panel.locator("[data-path]").evaluateAll((all) => all.map((row) => row.getAttribute("data-path")))
  const back = () => panel.locator('[data-icon="back"]').first().click()
  desk.model.say({ call: "bash", with: { command: "echo a,b > out.csv", description: "表" } }, "好")
  await desk.send("做一张表")
  await page.getByText("好", { exact: true }).waitFor()
  await page.locator('[data-component="shell-navigation"] button[data-icon="folder"]').click()
  desk.model.say(write, "写好了")
  await desk.send("写引言")
  await panel.getByRole("button", { name: /^(已改动|Changed)/ }).click()
  // Only the files made in the conversation are listed, one by a shell command and one by the
  // write tool; the three that were there from the start are not.
  await expect.poll(rows).toEqual(["a.tex", "out.csv"])

  await panel.getByRole("button", { name: /^(全部|All)/ }).click()
  await panel.locator('[data-path="page.html"]').click()
  await panel.frameLocator("iframe").getByRole("heading", { name: "原样" }).waitFor()
  await back()
  await panel.locator('[data-path="数据.xlsx"]').click()
  await panel.getByRole("cell", { name: "北京" }).waitFor()
  await back()
  await panel.locator('[data-path="论文.pdf"]').click()
  await panel.locator('[data-component="pdf-drawing"]').getByText("中文").waitFor()
  // Checked after all three previews, so it covers the spreadsheet and the PDF as well.
  expect([connections, await page.title()]).toEqual([0, expect.not.stringContaining("夺")])

  // Not awaited here: the answer comes only once the dialog is closed, and the dialog is filled in
  // below. Awaiting it at once would block the test.
  const isSaved = ask(page, "quorvel.managedWorkspace.save", desk.project, "论文.pdf")
  // Typed without an extension; the saved file must still be called 终稿.pdf.
  await desk.app.frame.getByLabel("名称").fill("终稿")
  await desk.app.frame.getByRole("button", { name: "保存" }).click()
  expect(await isSaved).toBe(true)
  expect(readFileSync(join(desk.app.home, "终稿.pdf"))).toEqual(sample("no-fonts.pdf"))
  // The name now exists. Refusing to replace it returns to the dialog, and cancelling that too
  // must give false, not an error.
  const isReplaced = ask(page, "quorvel.managedWorkspace.save", desk.project, "论文.pdf")
  await desk.app.frame.getByLabel("名称").fill("终稿.pdf")
  await desk.app.frame.getByRole("button", { name: "保存" }).click()
  await desk.app.frame.getByRole("alertdialog").getByRole("button", { name: "取消" }).click()
  await desk.app.frame.getByRole("dialog", { name: "保存文件" }).getByRole("button", { name: "取消" }).click()
  expect(await isReplaced).toBe(false)

  // In a folder that the application has created, all files that a command leaves are listed, except downloads.
  const directory = await ask(page, "quorvel.managedWorkspace.ensure", crypto.randomUUID())
  const { data: session } = await desk.client.session.create({ directory, title: "随手算算" })
  await page.locator('[data-component="session-sidebar"]').getByText(session.title).click()
  await page.locator("main").getByText(session.title).waitFor()
  await page.locator('[data-component="shell-navigation"] button[data-icon="folder"]').click()
  await panel.getByRole("button", { name: /^(已改动|Changed)/ }).click()
  // The command leaves two files, but the one in 下载 counts as a download and must stay out of the
  // list.
  const command = "echo a,b > out.csv && mkdir 下载 && echo > 下载/x.pdf"
  desk.model.say({ call: "bash", with: { command, description: "表" } }, write, "好")
  await desk.send("再做一次")
  // Sorted, because only the set of files matters here and not their order.
  await expect.poll(async () => (await rows()).sort()).toEqual(["a.tex", "out.csv"])
})

test("after an undo, a preview shows the earlier text, and a file that the agent had created leaves the list", async () => {
  // The shared window is in another project by now.
  await using desk = await openDesk({ files: { "求职信.md": "原来的信\n" } })
  const { page } = desk
  const panel = page.locator('[data-component="files-panel"]')
  const change = { filePath: "求职信.md", oldString: "原来", newString: "改过" }
  // Both calls belong to one turn, so a single undo has to take back the edit and the new file
  // together.
  desk.model.say([{ call: "edit", with: change }, write], "好")
  await desk.send("改信")
  await page.getByText("好", { exact: true }).waitFor()
  await page.locator('[data-component="shell-navigation"] button[data-icon="folder"]').click()
  await panel.getByRole("button", { name: /^全部/ }).click()
  await panel.locator('[data-path="求职信.md"]').click()
  const preview = panel.frameLocator("iframe")
  await preview.getByText("改过的信").waitFor()
  // The preview stays open during the undo and must change its text without being opened again.
  await desk.send("/undo")
  await preview.getByText("原来的信").waitFor()
  await panel.locator('[data-icon="back"]').first().click()
  // Of the two files only the letter remains; a.tex existed only because of the turn that was
  // undone.
  await expect.poll(() => panel.locator("[data-path]").count()).toBe(1)
})

test("the review of a folder without git saves a first version, while an answer goes on, and then lists what changes", async () => {
  await using desk = await openDesk({ files: { "论文.tex": "第一章\n" } })
  const { page, project } = desk
  const rest = Promise.withResolvers<void>()
  // The gate keeps the answer unfinished until the first version is saved. The second sentence
  // then proves that saving didn't interrupt it.
  desk.model.say(["我先想想。", { wait: rest.promise }, "想好了。"])
  await desk.send("怎么改？")
  await page.getByText("我先想想。").waitFor()
  await openSidePanel(page)
  await page.getByRole("tab", { name: "更改" }).click()
  const review = page.locator('[data-component="session-review-panel"]')
  await review.getByRole("button", { name: "保存第一个版本" }).click()
  await review.getByText("还没有更改", { exact: true }).waitFor()
  rest.resolve()
  await page.getByText("想好了。").waitFor()

  // Written from outside the application and after the first version, so the new paragraph must be
  // listed as an uncommitted change.
  writeFileSync(join(project, "论文.tex"), "第一章\n新的一段\n")
  await page.evaluate("dispatchEvent(new Event('focus'))")
  await review.getByText("新的一段").waitFor()
  await review.getByRole("button", { name: "未提交的更改" }).waitFor()
})

test("the review of a folder without git offers a first version above the changes, also of a turn that isn't loaded", async () => {
  await using desk = await openDesk({ files: { "论文.tex": "第一章\n" } })
  const { page, client, model } = desk
  const review = page.locator('[data-component="session-review-panel"]')
  const change = { filePath: "论文.tex", oldString: "第一章", newString: "第一章 引言" }
  model.say([{ call: "edit", with: change }], "改好了")
  await desk.send("加标题")
  await page.getByText("改好了").waitFor()
  await openSidePanel(page)
  await page.getByRole("tab", { name: "更改" }).click()
  await review.getByText("引言").waitFor()
  await review.getByRole("button", { name: "保存第一个版本" }).waitFor()

  const { data: sessions } = await client.session.list()
  // Sixty more messages push the turn with the edit out of what the page loads at first. With
  // noReply they need no scripted answers. Counting from 0, the last one is "第 59 句", which the
  // test waits for after the reload.
  for (let count = 0; count < 60; count++) {
    const parts = [{ type: "text" as const, text: `第 ${count} 句` }]
    await client.session.prompt({ sessionID: sessions[0]!.id, noReply: true, parts })
  }
  await page.reload()
  await page.getByText("第 59 句").waitFor()
  // The edit's turn is no longer loaded, yet its changes must still be shown.
  await review.getByText("引言").waitFor()
  // The first version includes the agent's edit, so afterwards the comparison with it has nothing
  // to show.
  await review.getByRole("button", { name: "保存第一个版本" }).click()
  await review.getByRole("button", { name: "未提交的更改" }).waitFor()
  await review.getByText("还没有更改", { exact: true }).waitFor()
})
