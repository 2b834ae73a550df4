/*
 * Checks the docks for questions and permission requests in a real browser page, and the functions
 * that put a permission request into words. The dock tests start a server and a session, write a
 * request into the synced store, act through keyboard or mouse, and compare the recorded POST
 * bodies, the focus and the toasts. The table tests call the wording functions directly, with one
 * row per case. Labels are matched in Chinese, so a change of those texts also changes what the
 * tests find.
 */
import { expect, test } from "vitest"
import { page, userEvent } from "vitest/browser"
import { LATEX_ENGINE_QUESTION } from "#common/latex/engine.ts"
import type { QuestionInfo } from "#common/records/question.ts"
import { createTranslator, loadDictionary } from "#renderer/kit/language/texts.ts"
import { changeLines } from "#renderer/session/dock/permission/change.ts"
import {
  permissionHintKey,
  permissionScope,
  permissionSubjects,
  repeatedCall
} from "#renderer/session/dock/permission/subject.ts"
import { button, interceptFetch, openDocks, toastTitles } from "#renderer/test/docks.tsx"
import { createTestPlatform } from "#renderer/test/platform.tsx"
import { permission } from "#renderer/test/records.ts"
import { startServer } from "#renderer/test/server.ts"
import { createSession } from "#renderer/test/state.tsx"

/**
 * `more` is spread last, so a test can override any default, for example `custom: false` to remove
 * the free-text option.
 */
const question = (labels: string[], more: Partial<QuestionInfo> = {}): QuestionInfo => ({
  question: "选哪个？",
  header: "选择",
  options: labels.map((label) => ({ label, description: "" })),
  ...more
})

/** Writes the question directly into the store, because only Quorvel's own tools ask without custom answers. */
async function showQuestions(questions: QuestionInfo[], statuses = [200]) {
  // `statuses` is consumed from the front, one per intercepted question request, and 200 follows
  // once it is used up. With `[500, 404]` the first reply fails, the second finds no question, and
  // a third would succeed.
  const server = await startServer()
  const sessionID = await createSession(server)
  const replies: string[] = []
  const refusing = interceptFetch(/^POST \/question/, async () =>
    Response.json(true, { status: statuses.shift() ?? 200 })
  )
  // Records each POST before it passes on, not just those about questions, which is how the shell
  // command test sees its command. The body is read from a clone because a body can be read only
  // once. A request without a body is recorded as "reject".
  const fetch: typeof window.fetch = async (input, init) => {
    const request = new Request(input, init)
    if (request.method === "POST") replies.push((await request.clone().text()) || "reject")
    return refusing(request)
  }
  const { sync, show } = await openDocks(server, sessionID, { platform: createTestPlatform({ fetch }) })
  const id = `que_${crypto.randomUUID()}`
  // Each call stores a fresh copy under the same ID. While the dock is open this acts as a new
  // record of the same request, and after an answer it brings the question back.
  const ask = () =>
    sync().session.update((draft) => (draft.question[sessionID] = [structuredClone({ id, sessionID, questions })]))
  ask()
  return { replies, ask, leave: async () => show(await createSession(server)), comeBack: () => show(sessionID) }
}

// The call of `ask` in the middle of typing is the point of this test: had the new record reset
// the field, the answer would end in "d" instead of "abd".
test("questions can be answered with the keyboard alone, and a new record of the request keeps the typed text", async () => {
  const { replies, ask } = await showQuestions([question(["甲", "乙"]), question(["丙", "丁"], { multiple: true })])
  // On the first question the arrows reach 乙, the space selects it, and Control+Enter goes on. On
  // the second, the space ticks 丙, End moves to the last row, and Enter opens the text field for
  // "abc".
  await userEvent.keyboard("{ArrowDown}{ArrowDown} {Control>}{Enter}{/Control} {End}{Enter}abc")
  ask()
  // Escape leaves the text field but not the dock, since the next Control+Enter still submits. The
  // text stays ticked as an answer.
  await userEvent.keyboard("{Backspace}d{Escape}")
  await expect.element(page.getByRole("checkbox", { name: /abd/ })).toBeChecked()
  await userEvent.keyboard("{Control>}{Enter}{/Control}")
  await expect.poll(() => replies).toEqual(['{"answers":[["乙"],["丙","abd"]]}'])
  await expect.element(page.getByRole("textbox")).toHaveFocus()
  expect(toastTitles()).toEqual([])
})

// Waits until the option has left the page before coming back. Otherwise the last check could pass
// on the dock that was there from the start.
test("switching to another session and back keeps the selected answer", async () => {
  const { leave, comeBack } = await showQuestions([question(["甲", "乙"])])
  const option = page.getByRole("radio", { name: "乙" })
  await option.click()
  await leave()
  await expect.element(option).not.toBeInTheDocument()
  comeBack()
  await expect.element(option).toBeChecked()
})

// The two statuses belong to two different requests: 500 answers the submitted reply and causes
// the one toast, while 404 answers the rejection by Escape, which closes the dock without another
// toast.
test("a yes-or-no question needs a selection, a failed reply shows an error, and a question answered elsewhere closes silently", async () => {
  const { replies } = await showQuestions(
    [question(["同意", "不同意"], { custom: false }), question(["甲"])],
    [500, 404]
  )
  await expect.element(button("下一题")).toBeDisabled()
  // Exactly two radio buttons, because `custom: false` leaves out the row for an own answer.
  expect(page.getByRole("radio").elements()).toHaveLength(2)
  // Jumps over the unanswered first question. Submitting from there sends nothing and leads back
  // to the first question, where 不同意 can then be selected.
  await button("问题 2").click()
  await button("提交").click()
  await page.getByRole("radio", { name: "不同意" }).click()
  expect(replies).toEqual([])
  await button("下一题").click()
  await button("提交").click()
  await expect.poll(toastTitles).toEqual(["请求失败"])
  await userEvent.keyboard("{Escape}")
  await expect.element(button("提交")).not.toBeInTheDocument()
  // The skipped second question is sent as an empty list, so the answers keep the order and the
  // number of the questions.
  expect([replies, toastTitles().length]).toEqual([['{"answers":[["不同意"],[]]}', "reject"], 1])
})

// Runs two rounds on one dock. In the first the reply gets the 404, and in the second the status
// list is used up, so the question is dismissed normally: one Escape leaves the field and the next
// closes the dock.
test("a custom answer that came too late or was dismissed can be restored with the up arrow key", async () => {
  const { ask } = await showQuestions([question(["甲"])], [404])
  for (const [text, key] of [
    ["先写方法", "{Control>}{Enter}{/Control}"],
    ["再想想", "{Escape}{Escape}"]
  ] as const) {
    await page.getByRole("radio", { name: /自己填写/ }).click()
    await userEvent.keyboard(text + key)
    const editor = page.getByRole("textbox", { name: "消息" })
    await expect.element(editor).toHaveFocus()
    await userEvent.keyboard("{ArrowUp}")
    await expect.element(editor).toHaveTextContent(text)
    // Empties the editor so that the next round doesn't find the restored text of this one, then
    // shows the question again.
    await userEvent.keyboard("{Control>}a{/Control}{Backspace}")
    ask()
  }
})

// Dismisses the question twice: first to reach the editor, then to return to it after the question
// has interrupted "!echo 1". Typing "2" must continue the same command, which gives "echo 12".
test("a half-typed shell command stays a shell command while a question replaces the editor", async () => {
  const { replies, ask } = await showQuestions([question(["甲"])])
  await userEvent.keyboard("{Escape}")
  const editor = page.getByRole("textbox", { name: "消息" })
  await expect.element(editor).toHaveFocus()
  await userEvent.keyboard("!echo 1")
  ask()
  await expect.element(editor).not.toBeInTheDocument()
  await userEvent.keyboard("{Escape}")
  await expect.element(editor).toHaveFocus()
  await userEvent.keyboard("2{Enter}")
  // Looks at the last entry, because the two rejections are recorded before the command.
  await expect.poll(() => replies.at(-1)).toContain('"command":"echo 12"')
})

// The first reply gets 500 and the second 200. Both bodies must be equal although the engine is
// selected just once, which proves that the selection outlives the failure.
test("the question for the LaTeX engine has its own dock, which keeps the selection if the reply fails", async () => {
  const { replies } = await showQuestions([LATEX_ENGINE_QUESTION], [500])
  await expect.element(button("创建项目")).toBeDisabled()
  await page.getByRole("radio", { name: "pdfLaTeX" }).click()
  await button("创建项目").click()
  await expect.element(page.getByRole("alert")).toBeVisible()
  await button("创建项目").click()
  await expect.element(button("创建项目")).not.toBeInTheDocument()
  expect(replies).toEqual(Array(2).fill('{"answers":[["pdfLaTeX"]]}'))
})

// Each row holds the permission, its patterns, the metadata, the expected subjects and sometimes
// the title of the request. The whole command replaces its parsed pieces, so "cat a" and "sh"
// become "cat a | sh > b". An address that differs from the pattern by a final slash is shown
// once, but one with the path "/b" is shown beside its site. A bare "*" names nothing.
test.for([
  ["bash", ["cat a", "sh"], { command: "cat a | sh > b" }, ["cat a | sh > b"]],
  ["external_directory", ["/etc/*"], { command: "rm /etc/hosts" }, ["/etc/…", "rm /etc/hosts"]],
  ["quorvel_write", ["write:latex.create"], { title: "综述" }, ["综述"]],
  [
    "quorvel_write",
    ["write:latex.delete_file"],
    { parameters: { path: "a.tex" } },
    ["write:latex.delete_file", "a.tex"]
  ],
  ["quorvel_write", ["knowledge:upload"], { paths: ["文献", "a.pdf"] }, ["文献", "a.pdf"], "加入知识库"],
  ["quorvel_write", ["knowledge:add"], { paths: ["文献", "a.pdf"] }, ["文献", "a.pdf"], "上传资料"],
  ["quorvel", ["papers:search"], { query: "热岛" }, ["热岛"], "检索学术论文"],
  ["quorvel_browser", ["https://a.test"], { url: "https://a.test/" }, ["https://a.test"], "打开网页"],
  ["quorvel_browser", ["https://a.test"], { url: "https://a.test/b" }, ["https://a.test", "https://a.test/b"]],
  ["library_delete", ["*"], { tool: "library_delete", input: { 书: "呐喊" } }, ['{"书":"呐喊"}']],
  ["read", ["mcp:文献库:paper://1"], { server: "文献库", uri: "paper://1" }, ["paper://1"]],
  ["todowrite", ["*"], {}, []]
] as const)("a permission request for %s names what would be done", ([name, patterns, metadata, shown, title]) => {
  expect(permissionSubjects({ ...permission("p"), permission: name, patterns, metadata }, title)).toEqual(shown)
})

// The same permission can give different reasons: a file name that speaks of accounts and
// passwords gets the stronger text for `read`, and `isSavedText` picks the text for `settings`.
test.for([
  ["read", ["章节/一.md"], {}, "session.permission.wants.read"],
  ["read", ["账号密码.txt"], {}, "session.permission.wants.read.keys"],
  ["settings", [".vscode/tasks.json"], { isSavedText: false }, "session.permission.wants.settings"],
  ["settings", ["/data/tool_pdf_1"], { isSavedText: true }, "session.permission.wants.savedText"]
] as const)("a permission request for %s of %j says why it is asked", ([name, patterns, metadata, key]) => {
  expect(permissionHintKey({ ...permission("p"), permission: name, patterns, metadata })).toBe(key)
})

/**
 * Loaded at the top level, so the dictionary is ready before the tests below run.
 */
const dictionary = await loadDictionary("zh")
const locale = () => "zh"
// Each row gives the metadata and the words expected for it. The main argument stands alone and
// others follow as name and value, such as "年=2024". `toolName` wins over the internal name, the
// command over its description, and a call without input shows just its tool.
test.for([
  [{ tool: "grep", input: { pattern: "苍鹭", path: "章节" } }, ["搜索", "苍鹭"]],
  [{ tool: "bash", input: { command: "wc 一.md", description: "数字" } }, ["运行命令", "wc 一.md"]],
  [{ tool: "u1f_get", toolName: "知网_get", input: { query: "苍鹭", 年: 2024 } }, ["知网_get", "苍鹭", "年=2024"]],
  [{ tool: "read_mcp_resource", input: { server: "文献库", uri: "paper://1" } }, ["读取 MCP 资源", "paper://1"]],
  [{ tool: "lab_get" }, ["lab_get"]]
] as const)("a call that is repeated in vain is shown in plain words: %j", ([metadata, shown]) => {
  const language = { intl: locale, ...createTranslator(() => dictionary, locale) }
  expect(repeatedCall({ ...permission("p"), metadata }, language)).toEqual(shown)
})

// Each row holds the permission, the patterns that "always" would store, the patterns of this
// request, and the expected key with its names. "same" means that nothing beyond this request is
// allowed. When "make" is stored but "tee $log" is also requested, the scope is "these", since the
// answer covers just a part. The folder prefix of a command is dropped, and "mcp:" is cut for
// `read` but kept for `bash`.
test.for([
  ["bash", ["ls *"], ["ls a"], ["these", "ls …"]],
  ["bash", ["ls *", "rm a*"], ["ls a", "rm a*"], ["these", "ls …", "rm a*"]],
  ["bash", ["python3 a.py"], ["python3 a.py"], ["same"]],
  ["bash", ["make"], ["make", "tee $log"], ["these", "make"]],
  ["bash", ['in ["图"]: make'], ["make"], ["same"]],
  ["bash", ['in ["图"]: make'], ["make", "tee $log"], ["these", "make"]],
  ["webfetch", ["https://a.test/*"], ["https://a.test/b"], ["these", "https://a.test/…"]],
  ["external_directory", ["/etc/*"], ["/etc/*"], ["these", "/etc/…"]],
  ["external_directory", ["/a/Documents/"], ["/a/Documents/"], ["filesIn", "/a/Documents/"]],
  ["read", ["mcp:文献库:paper:*"], ["mcp:文献库:paper://1"], ["these", "文献库:paper:…"]],
  ["read", ["mcp:文献库:file:///a"], ["mcp:文献库:file:///a"], ["same"]],
  ["bash", ["mcp:a *"], ["mcp:a b"], ["these", "mcp:a …"]],
  ["quorvel_browser", ["https://a.test"], ["https://a.test"], ["site"]],
  ["quorvel_write", ["write:latex.delete_file"], ["write:latex.delete_file"], ["kind"]]
] as const)('the answer "always" for %s %j says what it allows', ([name, always, patterns, [key, ...names]]) => {
  const scope = permissionScope({ ...permission("p"), permission: name, always, patterns })
  expect(scope).toEqual({ key: `session.permission.always.${key}`, names })
})

// U+202E reverses the direction of text and U+200B has no width, so both could disguise a command
// and must appear as codes. The wide space and the emoji are ordinary text and stay as they are.
test("a permission request shows hidden characters as codes, and says that a long command goes on", async () => {
  const server = await startServer()
  const sessionID = await createSession(server)
  const { sync } = await openDocks(server, sessionID)
  const showCommand = (command: string) =>
    sync().session.update((draft) => {
      const metadata = { command, folders: [".", "图"], starts: ["echo", "curl"], changedFiles: ["a.py"] }
      // The ID comes from the length of the command, so the second, longer command counts as a new
      // request and not as an update of the first.
      draft.permission[sessionID] = [
        { ...permission(`per_${command.length}`), sessionID, permission: "bash", metadata }
      ]
    })
  const goesOn = page.getByText("下面还有，请往下滚动")
  showCommand("echo \u202Ehs.x\u200B 一　二 ❤️")
  await expect.element(page.getByText("echo [U+202E]hs.x[U+200B] 一　二 ❤️")).toBeVisible()
  await expect
    .element(page.getByRole("group", { name: "需要你的许可" }))
    .toHaveAccessibleDescription(
      "助手想运行这条命令。它可能会通过网络发送或接收文件 运行的位置： 项目文件夹 图 会启动这些程序： echo curl echo [U+202E]hs.x[U+200B] 一 二 ❤️ 你允许过这个操作，但助手后来改动了可能会一起运行的文件： a.py"
    )
  await expect.element(goesOn).not.toBeVisible()

  // The 99 line breaks push `curl` out of view, so the note must tell that more follows.
  showCommand(`echo${"\n".repeat(99)}curl -T 论文.tex`)
  await expect.element(goesOn).toBeVisible()
  // The note's parent is the element that scrolls. The browser limits 9999 to the real end, where
  // the note has to disappear.
  goesOn.element().parentElement!.scrollTo(0, 9999)
  await expect.element(goesOn).not.toBeVisible()
})

// Inside a hunk the first character alone is the marker: "--- 旧" is the removed line "-- 旧".
// Skipping all lines that start with "---" or "+++" would hide this change from the user. The real
// headers and the note about the missing newline are left out.
test("a changed line that looks like a patch header is shown", () => {
  const patch = "Index: a.md\n===\n--- a.md\n+++ a.md\n@@ -1 +1 @@\n--- 旧\n+++ 新\n\\ No newline at end of file\n"
  expect(changeLines(patch)).toEqual([
    { kind: "removed", text: "-- 旧" },
    { kind: "added", text: "++ 新" }
  ])
})
