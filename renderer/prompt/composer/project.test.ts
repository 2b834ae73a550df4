/*
 * Moves a draft between projects on a started server, and checks what the draft keeps and what it
 * loses.
 */
import { expect, test } from "vitest"
import { openComposer } from "#renderer/test/prompt.tsx"
import { startServer } from "#renderer/test/server.ts"
import { createPromptProjectControls } from "./project.ts"

test("a draft goes to another project with its text, and without its worktree", { timeout: 60_000 }, async () => {
  const server = await startServer({ files: { "基金/a.md": "" } })
  let controls!: ReturnType<typeof createPromptProjectControls>
  const page = await openComposer(server, { view: () => void (controls = createPromptProjectControls()) })
  const [draft] = page.tabs.store.filter((tab) => tab.type === "draft")
  page.tabs.updateDraft(draft!.draftID, { worktree: "/elsewhere" })
  page.type("写立项依据")

  const directory = `${server.directory}/基金`
  // An unknown server must make the selection do nothing, so the directory is compared before the
  // valid selection follows.
  controls().select(directory, "a server that is gone")
  expect(draft?.directory).toBe(server.directory)
  controls().select(directory)
  // `draft` was looked up once, so these checks rely on the store updating that same object.
  expect([draft?.directory, draft?.worktree, page.text()]).toEqual([directory, undefined, "写立项依据"])
  expect(controls().available).toMatchObject([{ worktree: directory }])
})
