/*
 * Runs the classic message box in a browser and checks its suggestion lists, its comment chips and
 * its attachments. `openEditor` supplies the editor and its state, and a small `Probe` component
 * beside it hands the comment store to the test. Most results appear only after a delay, so the
 * tests poll for them.
 */
import { expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { useComments } from "#renderer/state/directory/comments.ts"
import { openEditor } from "#renderer/test/editor.tsx"
import { createSession } from "#renderer/test/state.tsx"

vi.setConfig({ testTimeout: 60_000 })

/**
 * A function, because the rows change as one types and each poll has to look them up again.
 */
const options = () => page.getByRole("option").elements()

test("the lists show ten files as paths, and the origin of commands", async () => {
  // Twelve files match, two more than the list may show, so the expected ten proves that it is cut
  // off.
  const chapters = Array.from({ length: 12 }, (_, index) => [`章节/第${index + 1}章.md`, "文"])
  const skill = "---\nname: polish\ndescription: 润色\n---\n"
  const files = { ...Object.fromEntries(chapters), ".kestrune/skill/polish/SKILL.md": skill }
  const { text } = await openEditor({ classic: true, files })
  // The "@" directly follows a letter, and the list must open even so.
  await userEvent.keyboard("见a@章")
  await expect.poll(() => options().length).toBe(10)
  expect(options().map((row) => row.textContent)).toContain("章节/第1章.md")
  await userEvent.keyboard("{ArrowUp}{Enter}")
  expect(text()).toMatch(/^见a@章节\/\S* $/)

  // Selecting everything first lets the new text replace the old.
  await userEvent.keyboard("{Control>}a{/Control}li@章")
  await expect.poll(() => options().length).toBe(10)
  // With Shift, Enter must start a new line and close the list instead of choosing the highlighted
  // file.
  await userEvent.keyboard("{Shift>}{Enter}{/Shift}")
  expect([text(), options()]).toEqual(["li@章\n", []])

  await userEvent.keyboard("{Control>}a{/Control}/polish")
  await expect.element(page.getByText("技能", { exact: true })).toBeVisible()
})

test("a comment is shown as a chip that opens it, and the same file can be attached twice", async () => {
  let comments!: ReturnType<typeof useComments>
  // Context hooks work only inside their providers, so the store is fetched by a component that is
  // rendered there and shows nothing.
  const Probe = () => void (comments = useComments())
  const { prompt, paste, editor } = await openEditor({ classic: true, beside: Probe })
  const { id } = comments.add({ file: "docs/a.md", selection: { start: 2, end: 4 }, comment: "太长" })
  const selection = { startLine: 2, startChar: 0, endLine: 4, endChar: 0 }
  // The shared id ties the chip to its comment. The steps below rely on it to open the comment and
  // to remove both together.
  prompt.context.add({ type: "file", path: "docs/a.md", selection, comment: "太长", commentID: id })
  // This is the text for exactly one comment; several comments have another.
  await expect.element(editor).toHaveAttribute("aria-placeholder", "补充说明这条批注，也可以直接发送")
  await page.getByText("太长").click()
  expect(comments.active()).toEqual({ file: "docs/a.md", id })
  await page.getByRole("button", { name: "移除文件“a.md:2-4”" }).click()
  expect([comments.all(), prompt.context.items()]).toEqual([[], []])

  await expect.element(editor).toHaveFocus()
  // The name and the content are both the same, yet each paste must add its own attachment.
  paste(new File(["x"], "笔记.txt"))
  paste(new File(["x"], "笔记.txt"))
  await expect.poll(() => page.getByText("笔记.txt").elements().length).toBe(2)
})

test("returning to a conversation shows its own comments, not those of the other one", async () => {
  let comments!: ReturnType<typeof useComments>
  const Probe = () => void (comments = useComments())
  const { server, location, prompt, show } = await openEditor({ classic: true, beside: Probe })
  // The last part of the path is the id of the session that was opened first, which is needed to
  // return to it.
  const own = location.pathname.split("/").at(-1) ?? ""
  const other = await createSession(server)
  const written = () => comments.all().map(({ comment }) => comment)
  function write(comment: string) {
    const { id } = comments.add({ file: "docs/a.md", selection: { start: 1, end: 1 }, comment })
    prompt.context.add({ type: "file", path: "docs/a.md", comment, commentID: id })
  }
  write("太长")
  show(other)
  // The switch takes effect later, so the next comment is written only once the first one has gone
  // from view. Otherwise it could land in the wrong conversation.
  await expect.poll(written).toEqual([])
  write("太短")
  show(own)
  await expect.poll(written).toEqual(["太长"])
})
