/*
 * Checks the functions that turn raw tool data into what the cards show, from paths and chips to
 * shell output, child sessions and diagnostics. The tests call them directly with small literal
 * inputs and render nothing. The Chinese translator is created once, while the module loads, and
 * serves the test of tool names.
 */
import { expect, test } from "vitest"
import { createTranslator, loadDictionary } from "#renderer/kit/language/texts.ts"
import { session } from "#renderer/test/records.ts"
import { getDiagnostics, patchFiles } from "#renderer/timeline/tool/card/edit/change.ts"
import { shellText, webAddresses } from "#renderer/timeline/tool/card/output.ts"
import { taskSession } from "#renderer/timeline/tool/card/subagent.ts"
import { describeCall, inputChips, projectPath } from "#renderer/timeline/tool/info.ts"

const dictionary = await loadDictionary("zh")
const language = createTranslator(
  () => dictionary,
  () => "zh"
)

// "/论文二" starts with "/论文" but is another folder, so the prefix is compared with its separator.
// The root directory leaves the path absolute.
test.each([
  ["/论文/章/一.tex", "/论文", "章/一.tex"],
  ["/论文二/一.tex", "/论文", "/论文二/一.tex"],
  ["C:\\p\\a.txt", "C:\\p\\", "a.txt"],
  ["/a.txt", "/", "/a.txt"]
])("%s in the project %s is shown as %s", (path, directory, shown) => expect(projectPath(path, directory)).toBe(shown))

test("a tool that has another name for the model is shown with its own name", () => {
  expect(describeCall(language, "u1f_get", {}, { toolName: "知网_get" }).title).toBe("知网_get")
  expect(describeCall(language, "lab_get").title).toBe("lab_get")
})

test("a card shows the first three plain inputs as chips, except those in the subtitle", () => {
  // 0 and false are kept, because an empty string is the one plain value that is dropped. `path`
  // is a subtitle key, `list` isn't plain, and `more` would be the fourth chip.
  expect(inputChips({ path: "a", offset: 0, list: [1], all: false, 年: "2024", more: 1 })).toEqual([
    "offset=0",
    "all=false",
    "年=2024"
  ])
})

test("colours, window titles and carriage returns are removed from shell output", () => {
  const output = "\x1b[1;31m错误\x1b[0m\r\n\x1b]0;title\x0750%\r100%\x1b(B"
  // A lone carriage return becomes a line break, so both progress values stay, while "\r\n" gives
  // just one break.
  expect(shellText({ input: { command: "make" }, metadata: { output } })).toBe("$ make\n\n错误\n50%\n100%")
  const silent = "(no output)\n\n<shell_metadata>\nThe command ended with exit code 1.\n</shell_metadata>"
  // The `$` in the pattern proves that the metadata block after "(no output)" is gone.
  expect(shellText({ input: {}, metadata: { exit: 1 }, output: silent })).toMatch(/\(no output\)$/)
})

test("addresses are found without the text and punctuation after them", () => {
  // The brackets inside the DOI belong to the address, but the one that closes the Markdown link
  // doesn't. The repeated address is listed once.
  const text = "见https://a.cn/论文。[b](https://doi.org/10.1016/S0(02)1), https://a.cn/论文. javascript:x"
  expect(webAddresses(text)).toEqual(["https://a.cn/论文", "https://doi.org/10.1016/S0(02)1"])
})

test("a task without a session id finds the newest matching child session that isn't archived", () => {
  const child = (id: string, created: number, more = {}) =>
    session(id, { parentID: "s", title: "查文献 (@explore subagent)", time: { created, updated: 1, ...more } })
  const sessions = [child("old", 1), child("new", 2), child("gone", 3, { archived: 4 }), session("other")]
  const input = { description: "查文献", subagent_type: "Explore" }
  expect(taskSession(input, "s", sessions, [{ name: "explore" }])).toBe("new")
  expect(taskSession({}, "s", sessions, [])).toBeUndefined()
})

test("files without a readable change and diagnostics that aren't errors are left out", () => {
  // These three are dropped: no object, an empty patch and no patch at all. The move is kept,
  // although its text is in `diff` instead of `patch`.
  const files = [null, { type: "copy", filePath: "a", patch: "" }, { type: "add", filePath: "b" }]
  expect(patchFiles([...files, { type: "move", filePath: "c", diff: "@@" }])).toMatchObject([
    { relativePath: "c", change: { patch: "@@", additions: 0 } }
  ])
  const found = [1, 2].map((severity) => ({ severity, message: "未定义", range: { start: { line: 0, character: 4 } } }))
  expect(getDiagnostics({ a: found }, "a")).toEqual([{ line: 1, column: 5, message: "未定义" }])
})
