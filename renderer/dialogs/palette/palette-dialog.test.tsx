/*
 * Tests the palette in a real browser page against a started test server, from typed text to the
 * callback that an entry runs. Each dialog test creates a session, opens the dialog, registers
 * commands where it needs them, and then sends input and key events to the field. Results arrive
 * asynchronously, so most checks poll the rows or the mock calls. The last test needs no page: it
 * passes sessions straight to `sessionEntries` and compares the projects found.
 */
import { expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import type { Session } from "#common/records/session.ts"
import { sessionEntries } from "#renderer/dialogs/palette/entries.ts"
import { DialogSelectFile } from "#renderer/dialogs/palette/palette-dialog.tsx"
import { type Commands, useCommand } from "#renderer/platform/command/command.ts"
import { openDialog } from "#renderer/test/dialog.tsx"
import { mountValue } from "#renderer/test/platform.tsx"
import { startServer } from "#renderer/test/server.ts"
import { createSession } from "#renderer/test/state.tsx"

/**
 * Returns the text of each row in display order, with title, detail and time run together.
 */
const options = () =>
  page
    .getByRole("option")
    .elements()
    .map((option) => option.textContent)

/** Faster than anyone types, so no answer can arrive in between. */
function typeAtOnce(...texts: string[]) {
  // Sets the value and sends the event by hand, since simulated key presses would leave time
  // between the letters. The returned function presses Enter, and `init` can mark that press as
  // part of a composition.
  const input = page.getByRole("combobox").element()
  for (const value of texts) Object.assign(input, { value }).dispatchEvent(new InputEvent("input", { bubbles: true }))
  return (init?: KeyboardEventInit) =>
    input.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true, ...init }))
}

test("the palette searches once after a pause in typing, and chooses only from the results of that text", async () => {
  const server = await startServer({ files: { "abc.tex": "", "摘要.md": "" } })
  await createSession(server, { title: "abc 的方法" })
  const openFile = vi.fn()
  const run = vi.fn()
  const undo = vi.fn()
  let commands!: Commands
  const { show, dialogs } = await openDialog(server, () => {
    commands = useCommand()
    return <DialogSelectFile onOpenFile={openFile} />
  })
  await mountValue(() =>
    commands.register(() => [
      { id: "theme", title: "深色", onSelect: run, onHighlight: () => undo },
      { id: "off", title: "abc", disabled: true }
    ])
  )
  // Matches both kinds of request: the session list with its `search` parameter and the file
  // search.
  const searches = async () => (await server.relay.requests()).filter(({ url }) => /search=|\/find/.test(url))
  await expect.poll(options).toEqual(["深色"])
  expect(await searches()).toEqual([])

  // This Enter belongs to an input method, so it must choose nothing and the list stays open.
  typeAtOnce("a", "ab", "abc")({ isComposing: true })
  await expect.poll(options).toEqual([expect.stringMatching(/^abc 的方法.*刚刚$/), "abc.tex"])
  // Only the session search is debounced: "a" and "ab" are replaced within its delay, so a single
  // request for "abc" remains.
  const asked = (await searches()).filter(({ url }) => url.includes("search="))
  expect(asked.map(({ url }) => Object.fromEntries(new URL(url, "http://a").searchParams))).toMatchObject([
    { search: "abc", limit: "50", roots: "true" }
  ])
  // The theme command was highlighted while the field was empty. Typing took the highlight away,
  // which undid its preview once.
  expect(undo).toHaveBeenCalledOnce()

  // Enter comes before any result for this text, so the choice has to wait for the file to be
  // found.
  typeAtOnce("摘要")()
  await expect.poll(() => openFile.mock.calls).toEqual([["摘要.md"]])
  expect(dialogs.active).toBeUndefined()

  await show()
  await page.getByRole("option", { name: "深色" }).click()
  await expect.poll(() => run.mock.calls).toEqual([["palette"]])
  // Still one call: the preview of a chosen command is kept, not undone.
  expect(undo).toHaveBeenCalledOnce()

  await show()
  await server.relay.cut()
  await userEvent.keyboard("x")
  await expect.element(page.getByText(/^搜索未能完成/)).toBeVisible()
})

test("Enter runs no command that changes something unless its name was typed", async () => {
  const server = await startServer({ files: { "修改说明.md": "" } })
  await createSession(server, { title: "方法" })
  const openFile = vi.fn()
  const undo = vi.fn()
  const compact = vi.fn()
  let commands!: Commands
  const { show, dialogs } = await openDialog(server, () => {
    commands = useCommand()
    return <DialogSelectFile onOpenFile={openFile} />
  })
  await mountValue(() =>
    commands.register(() => [
      { id: "undo", title: "撤回上一轮", description: "撤回文件修改", consequential: true, onSelect: undo },
      { id: "compact", title: "压缩对话", slash: "compact", consequential: true, onSelect: compact }
    ])
  )
  // The description of the first command contains this word, but only titles and slash words are
  // searched, so the file is the one match.
  typeAtOnce("修改")()
  await expect.poll(() => openFile.mock.calls).toEqual([["修改说明.md"]])

  await show()
  // The word stands in the middle of the title, so the command is listed but not highlighted, and
  // Enter has nothing to run.
  typeAtOnce("对话")()
  await expect.poll(options).toEqual(["压缩对话"])
  await expect.element(page.getByRole("option", { selected: true })).not.toBeInTheDocument()
  expect(dialogs.active).toBeDefined()
  // Matches the start of the slash word regardless of case, which counts as naming the command.
  typeAtOnce("Comp")()
  await expect.poll(() => compact.mock.calls).toHaveLength(1)

  await show()
  // The same text as before, but moving to the row with the arrow key is an explicit choice, so
  // Enter may run it.
  typeAtOnce("对话")
  await userEvent.keyboard("{ArrowDown}{Enter}")
  await expect.poll(() => compact.mock.calls).toHaveLength(2)
  expect(undo).not.toHaveBeenCalled()
})

test("the file picker first lists the files in the project's root folder", async () => {
  const server = await startServer({ files: { "2 方法.tex": "", "1 引言.tex": "", "图/地图.svg": "" } })
  await createSession(server, { title: "地图" })
  // The command and the session share the name that is typed below; neither may appear in this
  // mode.
  await openDialog(server, () => {
    useCommand().register(() => [{ id: "theme", title: "地图" }])
    return <DialogSelectFile mode="files" onOpenFile={() => {}} />
  })
  await expect.poll(options).toEqual(["1 引言.tex", "2 方法.tex"])
  typeAtOnce("地图")
  // The row's text is the file name followed directly by its folder.
  await expect.poll(options).toEqual(["地图.svg图/"])
})

const projects = [
  { id: "global", worktree: "/笔记", name: "读书笔记" },
  { id: "p1", worktree: "/论文", name: "博士论文" }
]

// In order: found by project id from a subfolder, found by directory, an unknown folder named
// after itself, a managed folder without a project, and an archived session that is left out.
test.for([
  { projectID: "p1", directory: "/论文/第一章", found: [{ worktree: "/论文", name: "博士论文" }] },
  { projectID: "global", directory: "/笔记", found: [{ worktree: "/笔记", name: "读书笔记" }] },
  { projectID: "global", directory: "/基金", found: [{ worktree: "/基金", name: "基金" }] },
  { projectID: "global", directory: `/workspaces/${crypto.randomUUID()}`, found: [undefined] },
  { projectID: "p1", directory: "/论文", archived: 1, found: [] }
])("case %#: a found session belongs to its own project", ({ found, archived, ...place }) => {
  const time = { created: 1, updated: 1, ...(archived && { archived }) }
  const session: Session = { id: "ses_1", slug: "", title: "", version: "", time, ...place }
  expect(sessionEntries([session], projects).map(({ project }) => project)).toEqual(found)
})
