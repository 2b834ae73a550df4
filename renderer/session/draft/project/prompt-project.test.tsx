/*
 * Runs the project controls inside a composer on a test server and checks what they write to the
 * draft. The tests catch the controls accessor from a view component, call it, and then read the
 * draft from the tab store. That draft is a live store entry, so the reference taken at the start
 * also shows later updates.
 */
import { createSignal } from "solid-js"
import { expect, onTestFinished, test, vi } from "vitest"
import { createPromptProjectControls } from "#renderer/session/draft/project/prompt-project.ts"
import { ManagedWorkspacesProvider } from "#renderer/state/project/managed-workspaces.ts"
import { ServerConnection } from "#renderer/sync/server/connection.ts"
import { openComposer } from "#renderer/test/prompt.tsx"
import { startServer } from "#renderer/test/server.ts"

test("a draft moved to another project keeps its text but not its worktree", async () => {
  const server = await startServer({ files: { "基金/a.md": "" } })
  let controls!: ReturnType<typeof createPromptProjectControls>
  const page = await openComposer(server, { view: () => void (controls = createPromptProjectControls()) })
  const [draft] = page.tabs.store.filter((tab) => tab.type === "draft")
  page.tabs.updateDraft(draft!.draftID, { worktree: "/elsewhere" })
  page.type("写立项依据")

  const directory = `${server.directory}/基金`
  // No listed server has this key, so the call has to leave the draft as it is.
  controls().select(directory, "a server that is gone")
  expect(draft?.directory).toBe(server.directory)
  controls().select(directory)
  expect([draft?.directory, draft?.worktree, page.text()]).toEqual([directory, undefined, "写立项依据"])
  expect(controls().available).toMatchObject([{ worktree: directory }])
})

test("a folder created for another account does not become the folder of the draft", async () => {
  const server = await startServer({ files: { "托管/a.md": "" } })
  // A managed folder is offered only on a built-in server.
  vi.spyOn(ServerConnection, "builtin").mockReturnValue(true)
  onTestFinished(() => void vi.restoreAllMocks())
  const [identity, setIdentity] = createSignal("first")
  const folder = `${server.directory}/托管`
  let controls!: ReturnType<typeof createPromptProjectControls>
  const Chooser = () => void (controls = createPromptProjectControls())
  const view = () => (
    <ManagedWorkspacesProvider
      identity={identity()}
      authorized
      inspect={() => Promise.resolve({ managed: false })}
      ensure={() => Promise.resolve(folder)}
    >
      <Chooser />
    </ManagedWorkspacesProvider>
  )
  const page = await openComposer(server, { view })
  const [draft] = page.tabs.store.filter((tab) => tab.type === "draft")

  // Runs up to its first await, so the choice is already pending when the next line tries to
  // select a project, and that attempt is ignored.
  const preparing = controls().managed?.select()
  controls().select("/while it is prepared")
  // The folder was requested for "first", so its late answer must be dropped. The second request
  // below starts and ends as "second" and is applied.
  setIdentity("second")
  await preparing
  expect(draft?.directory).toBe(server.directory)
  await controls().managed?.select()
  expect(draft?.directory).toBe(folder)
})
