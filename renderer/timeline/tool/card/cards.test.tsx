/*
 * Mounts tool cards in a browser page and checks the texts, badges, links and dialogs that they
 * show. The first test runs calls through a started server whose model follows a script, so their
 * states change while the cards are on the page. The other tests build parts with toolPart in the
 * state they need and hand them to mountParts. Checks on something that may appear late poll for
 * it, while plain expect calls need the page to be settled already. The last test adds to the
 * shared ToolRendererRegistry, under a name that no other test here uses.
 */
import { expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import type { FilePart } from "#common/records/message.ts"
import { DialogProvider } from "#renderer/kit/dialog/stack.tsx"
import { FileComponentProvider } from "#renderer/platform/file-component.ts"
import { useSync } from "#renderer/sync/sync.ts"
import { mountParts, PlainFile, SessionParts, toolPart } from "#renderer/test/parts.tsx"
import { createTestPlatform, mount } from "#renderer/test/platform.tsx"
import { startServer } from "#renderer/test/server.ts"
import { createSession, pageOn, prompt } from "#renderer/test/state.tsx"
import { ArtifactStage } from "#renderer/timeline/artifact/stage.tsx"
import { builtInCards } from "#renderer/timeline/tool/card/built-in.ts"
import { ToolRendererRegistry } from "#renderer/timeline/tool/registry.ts"

test("calls on a real server are shown while they run, when they are completed and when they fail", async () => {
  const server = await startServer({ files: { "章/方法.tex": "固定效应\n" } })
  const sessionID = await createSession(server)
  const view = () => {
    // The sync is started but not awaited, so the view mounts first and the parts arrive later.
    // The polls below allow for that.
    void useSync()().session.sync(sessionID)
    return (
      <FileComponentProvider component={PlainFile}>
        <ArtifactStage>
          <SessionParts sessionID={sessionID} />
        </ArtifactStage>
      </FileComponentProvider>
    )
  }
  const { container } = await mount(view, { wrapper: pageOn(server) })
  // One turn with five calls. The read and the second edit must fail, since neither the file nor
  // the old text exists. The shell prints 开始2 from $((1+1)), a text that does not occur in the
  // command itself, so finding it proves that output is shown. The loop then holds the call in its
  // running state until a file named 继续 exists, which avoids guessing at times.
  await server.model.say(
    { call: "grep", with: { pattern: "效应", path: "章" } },
    { call: "read", with: { filePath: "无.dat" } },
    { call: "edit", with: { filePath: "章/方法.tex", oldString: "固定效应", newString: "空间滞后" } },
    { call: "edit", with: { filePath: "章/方法.tex", oldString: "并不存在的一句话", newString: "无" } },
    { call: "bash", with: { command: "echo 开始$((1+1)); until [ -e 继续 ]; do sleep 0.05; done; exit 3" } },
    "好了"
  )
  // Not awaited yet: the turn cannot end while the shell loop waits for its file, so awaiting here
  // would hang.
  const turn = prompt(server, sessionID)

  await expect.poll(() => container.querySelector('[data-tool="bash"][data-status="running"]')).not.toBeNull()
  await page.getByText("运行命令").click()
  await expect.element(page.getByText(/开始2/)).toBeVisible()
  // Creates the file that ends the loop, after which the command exits with 3. This must come
  // after the checks of the running state.
  await server.client.pty.create({ command: "touch", args: ["继续"] })
  await turn
  await expect.element(page.getByText("退出码 3")).toBeVisible()

  // Without exact, the name would also match buttons that merely contain this word.
  await page.getByRole("button", { name: "展开", exact: true }).click()
  // The successful edit shows its old text, an arrow and its new text. The matcher folds white
  // space, so a line break counts as one space.
  await expect.element(page.getByTestId("file")).toHaveTextContent("固定效应 →空间滞后")
  await expect.element(page.getByText("找不到要修改的原文")).toBeVisible()
  // The search and the read share one summary row, and the failed read is counted in it as well.
  // The row has to be opened before its list can be read.
  await page.getByRole("button", { name: /^已查阅\s*读取\s*1\s*个文件\s*、\s*搜索\s*1\s*次$/ }).click()
  // The list keeps the order of the calls. The search names its folder before its pattern, and the
  // failed read ends with its reason.
  await expect
    .poll(() => container.querySelector('[data-slot="tool-list"]')?.textContent)
    .toBe("搜索章pattern=效应读取无.dat找不到文件")
})

test("every card can render an input of the wrong shape", async () => {
  const names = "filePath path pattern url query command name todos questions answers files filediff loaded diagnostics"
  // Puts one wrong value under every name, in the input and in the metadata alike. With 22
  // built-in tools, one extra name and four values, this makes 92 parts, and the index keeps their
  // ids apart.
  const parts = [null, 7, [null, 7], { a: null }].flatMap((value, index) => {
    const record = Object.fromEntries(names.split(" ").map((name) => [name, value]))
    // "constructor" is no tool, but a plain object inherits a member of that name. A lookup that
    // did not check for own members would take that function for a card.
    return [...Object.keys(builtInCards), "constructor"].map((tool) =>
      toolPart(`${tool}${index}`, tool, record, { metadata: record })
    )
  })
  // The cards start open so that their bodies have to cope with the values too, not just their
  // title lines.
  const { container } = await mountParts(parts, { display: { toolOpen: true } })
  expect(container.textContent).toContain("调用 constructor")
  // These are the words that appear when a missing or wrong value is turned into text, such as
  // "[object Object]".
  expect(container.textContent).not.toMatch(/undefined|null|object|NaN/)
})

test("each built-in tool has a name in words, while it runs, when it is done and when it has failed", async () => {
  const names = Object.keys(builtInCards)
  // The empty outcome leaves toolPart at its default, which stands for a call that is done.
  const outcomes = [{ status: "running" }, {}, { error: "断了" }] as const
  const parts = outcomes.flatMap((outcome, index) =>
    names.map((tool) => toolPart(`${index}${tool}`, tool, {}, outcome))
  )
  const { container } = await mountParts(parts)
  // Filtering the names, rather than testing for one flag, makes a failure list the tools whose
  // raw name is on the page. A translated text that happens to contain such a name, for example
  // "read", would fail as well.
  expect(names.filter((name) => container.textContent.includes(name))).toEqual([])
})

test("the cards of files in the folder of a conversation without a project open it, or else copy its path", async () => {
  const directory = "/数据/workspaces/00000000-0000-4000-8000-000000000000"
  const onOpenInApp = vi.fn()
  const write = (filePath: string) => toolPart(filePath, "write", { filePath, content: "" })
  // Both files lie in the same folder, so the patch as a whole should offer one link and not two.
  const files = ["图/一.md", "二.dat"].map((filePath) => ({ type: "add", filePath, after: "新" }))
  // The first three parts lie in the folder, by a relative path, by an absolute path and through a
  // patch. The last two lie outside, one by an absolute path and one by climbing out with "..".
  const parts = [
    write("信.md"),
    write(`${directory}/甲.dat`),
    toolPart("patch", "apply_patch", {}, { metadata: { files } }),
    write("/桌面/乙.md"),
    write("../丙.dat")
  ]
  const links = page.getByRole("button", { name: "在对话文件夹里" })
  const shown = await mountParts(parts, { directory, display: { onOpenInApp } })
  expect(links.elements()).toHaveLength(3)
  for (const link of links.elements()) await userEvent.click(link)
  // The folder itself is handed over, even where the card is about a file in it.
  expect(onOpenInApp.mock.calls).toEqual(Array(3).fill([directory]))
  // Takes the first cards away, so that the locator finds a single button in the next mount.
  shown.unmount()

  // No onOpenInApp is given this time, so a click has to copy the folder's path instead.
  await mountParts(parts.slice(0, 1), { directory })
  await links.click()
  await expect.element(page.getByRole("button", { name: "已复制" })).toHaveAttribute("title", directory)
})

test("a card says what the model got of a file, and whether a result was too long for it", async () => {
  const read = (filePath: string, metadata = {}, attachments: FilePart[] = []) =>
    toolPart(filePath, "read", { filePath }, { metadata, attachments })
  const refused = { "scripted/m1": "no" }
  // Lacks a refusal of its own; the entry for 图.png adds one to the attachment, whereas 坏.png is
  // marked in its metadata.
  const picture = { id: "f", sessionID: "s", messageID: "m", type: "file", mime: "image/png", url: "data:," } as const
  // isTooLong asks whether this member is a number and does not look at its size.
  const withheldTokens = 90_000
  const { container } = await mountParts([
    read("全.md"),
    read("长.md", { withheldTokens }),
    read("稿.docx", { isTextOnly: true }),
    read("书.epub", { isUnseen: true }),
    read("坏.png", { withheld: { 0: "damaged" } }, [picture]),
    read("图.png", {}, [{ ...picture, refused }]),
    toolPart("a", "bash", { command: "cat 长.md" }, { metadata: { withheldTokens } }),
    read("长.dta", { withheldTokens })
  ])
  const badges = Array.from(container.querySelectorAll('[data-slot="artifact-badge"]'), (badge) => badge.textContent)
  const [tooLong, unseen] = ["内容太长，助手没有读到", "助手看不到内容"]
  // Six badges for eight parts: the shell call and 长.dta are not shown as artifacts and so have
  // none. The three unseen ones are the book, the damaged picture and the refused picture.
  expect(badges).toEqual(["已读取", tooLong, "已读取文字", unseen, unseen, unseen])
  await page.getByRole("button", { name: /已查阅/ }).click()
  // The badge of 长.md makes one, and the opened list adds the shell call and 长.dta.
  expect(page.getByText(tooLong).elements()).toHaveLength(3)
})

test.each([
  ["saving", "running", /^正在先保存文件夹/],
  ["failed", undefined, /无法撤回。$/]
] as const)("a call says that the snapshot before it is %s", async (snapshot, status, text) => {
  // An undefined status passes no options at all, which gives the failed snapshot a call in the
  // default state.
  const part = toolPart("a", "bash", { command: "make" }, status && { status })
  // The snapshot is stored in the metadata of the part, not in that of its state, which is where
  // metadataOf reads.
  await mountParts([{ ...part, metadata: { snapshot } }])
  await expect.element(page.getByText(text)).toBeVisible()
})

test("an edit says which command it waits for", async () => {
  const metadata = { waitsFor: "python3 模拟.py" }
  await mountParts([toolPart("a", "write", { filePath: "模拟.py" }, { status: "running", metadata })])
  await expect.element(page.getByText(/python3 模拟\.py$/)).toBeVisible()
})

test("the pictures of an outside tool are shown below its card, also those that a script has collected", async () => {
  const url = "data:image/svg+xml,<svg xmlns='http://www.w3.org/2000/svg' width='60' height='40'/>"
  const file = { sessionID: "s", messageID: "m", type: "file" } as const
  // Each tool gets a picture and a PDF, so the count of two images below also proves that the PDFs
  // are not drawn as pictures.
  const parts = ["lab_chart", "execute"].map((tool) =>
    toolPart(
      tool,
      tool,
      {},
      {
        attachments: [
          { ...file, id: `${tool}1`, mime: "image/svg+xml", filename: `${tool}.svg`, url },
          { ...file, id: `${tool}2`, mime: "application/pdf", url: "data:application/pdf,x" }
        ]
      }
    )
  )
  // The dialog provider is needed because a click on a picture opens a dialog.
  const { container } = await mountParts(parts, { around: (cards) => <DialogProvider>{cards()}</DialogProvider> })
  expect(container.querySelectorAll("img")).toHaveLength(2)
  await page.getByRole("button", { name: "execute.svg" }).click()
  await expect.element(page.getByRole("dialog", { name: "execute.svg" })).toBeVisible()
})

test("only web addresses become links, and they open outside without toggling their card", async () => {
  const platform = createTestPlatform({ openExternal: vi.fn() })
  const fetches = [
    toolPart("a", "webfetch", { url: "javascript:alert(1)" }),
    toolPart("b", "webfetch", { url: "file:///etc/passwd" }, { error: "no" }),
    toolPart("c", "webfetch", { url: "https://example.org/a" }, { error: "no" })
  ]
  const { container } = await mountParts(fetches, { platform })
  // A click through a locator fails if several elements match. It therefore also proves that the
  // javascript: and file: addresses did not become links.
  await page.getByRole("link").click()
  expect(platform.openExternal).toHaveBeenCalledExactlyOnceWith("https://example.org/a")
  // The click must not bubble up to the card, which would open it and reveal the error.
  expect(container.querySelector('[data-open="true"]')).toBeNull()
})

test("a patch opens all but its deleted files, and draws a large file from its patch alone", async () => {
  const patch = "--- 长.tex\n+++ 长.tex\n@@ -90,1 +90,1 @@\n-旧\n+新\n"
  const files = [
    { type: "add", filePath: "/论文/新.tex", before: "", after: "新章" },
    { type: "delete", filePath: "/论文/旧.tex", before: "旧章", after: "" },
    { type: "update", filePath: "/论文/长.tex", patch, additions: 1, deletions: 1 }
  ]
  await mountParts([toolPart("a", "apply_patch", {}, { metadata: { files } })])
  await page.getByText("3 个文件").click()
  const shown = () =>
    page
      .getByTestId("file")
      .elements()
      .map((file) => file.textContent)
  // The deleted file is absent because it starts closed. The added one has nothing before its
  // arrow, and the large one reports the hunk count of its patch.
  await expect.poll(shown).toEqual(["→新章", "hunks: 1"])
  await page.getByText("已删除").click()
  await expect.poll(shown).toContain("旧章→")
})

test("a long line that a command has printed, or failed with, is laid out in pieces", async () => {
  // One unit has 14 characters, so this makes a single line of 28,000.
  const line = "第 7 项，温度 31.5；".repeat(2000)
  const calls = [
    toolPart("a", "bash", { command: "cat 观测.txt" }, { output: line }),
    toolPart("b", "bash", {}, { error: `无法运行\n${line}` })
  ]
  const { container } = await mountParts(calls, { display: { toolOpen: true } })
  // Output is laid out in a pre and an error in a p. The wbr elements add no text, so the line
  // must still read as one piece.
  for (const selector of ["pre", "p"]) {
    await expect.poll(() => container.querySelectorAll(`${selector} > wbr`).length).toBeGreaterThan(10)
    expect(container.querySelector(selector)?.textContent).toContain(line)
  }
})

test("a task leads to its session by mouse and by keyboard", async () => {
  const metadata = { sessionId: "child", background: true }
  const { opened } = await mountParts([toolPart("a", "task", { description: "查文献" }, { metadata })])
  await page.getByRole("button", { name: /查文献（后台）/ }).click()
  // The click leaves the focus on the button, so Enter activates it again and the session is
  // opened a second time.
  await userEvent.keyboard("{Enter}")
  expect(opened).toEqual(["child", "child"])
})

test("the card of a script shows the tools that it has called, and below them its result", async () => {
  // The search of $codemode is left out of the title line, and the two equal names are merged into
  // "zotero.find ×2".
  const names = ["$codemode.search", "zotero.find", "zotero.find", "zotero.add"]
  const metadata = { toolCalls: names.map((name) => ({ name })) }
  // A finished script reports its calls in the output too, beside its result. They must not turn
  // up in the text of the result.
  const record = (end: object) => ({ metadata, output: JSON.stringify({ ...end, toolCalls: metadata.toolCalls }) })
  const { container } = await mountParts([
    toolPart("a", "execute", { code: "return 1" }, { metadata, status: "running" }),
    toolPart(
      "b",
      "execute",
      { code: "return 篇" },
      record({ ok: false, error: { message: "没有这个名称" }, logs: ["一"] })
    ),
    toolPart("c", "execute", { code: "return 2" }, record({ ok: true, value: { 篇: 3 } }))
  ])
  const line = "运行脚本zotero.find ×2、zotero.add"
  // The texts of the three cards follow each other without a separator: running, failed and done.
  expect(container.textContent).toBe(`${line}${line}失败${line}`)
  // The first button belongs to the running card, which stays closed. That leaves two pre elements
  // to read.
  for (const arrow of page.getByRole("button").elements().slice(1)) await userEvent.click(arrow)
  const texts = Array.from(container.querySelectorAll("pre"), ({ textContent }) => textContent)
  // The code comes first, then a blank line, then the logs and the error, or else the value as
  // indented JSON.
  expect(texts).toEqual(["return 篇\n\n一\n没有这个名称", 'return 2\n\n{\n  "篇": 3\n}'])
})

test("cards on the page follow a later registration", async () => {
  const { container } = await mountParts([toolPart("a", "scholar"), toolPart("b", "scholar", {}, { error: "no" })])
  // Registers after the cards are mounted. The check that follows does not poll, so the cards have
  // to change at once. The failed call shows the label and not the rendered content.
  ToolRendererRegistry.register({ name: "scholar", render: (props) => <>检索 {props.revision}</>, label: () => "学术" })
  expect(container.textContent).toBe("检索 a学术失败")
})
