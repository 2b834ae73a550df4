/*
 * Checks how selections reach the agent and when a project may be deleted. The selection tests
 * call the functions directly with a fake `select`, and compare the paths it received, where
 * undefined stands for a cleared selection. The deletion tests mount a shell, open project "p" in
 * one conversation and then show another, so the tab at stake is out of sight. Promises that a
 * test settles by hand fix the order in which answers and account changes arrive.
 */
import { expect, test, vi } from "vitest"
import { ACCOUNT, mountShell, ok } from "#renderer/test/shell.ts"
import {
  captureLatexSelection,
  clearLatexSelection,
  flushLatexSelection,
  selectLatex
} from "#renderer/workbench/latex/selection.ts"
import { sessionPanelKey } from "#renderer/workbench/scope-key.ts"
import type { LatexBridge } from "#renderer/workbench/shell/bridge.ts"
import type { TabChange, WorkspaceEditor } from "#renderer/workbench/tabs/workspace-tab.ts"

const file = (path: string) => ({ projectID: "p", path })

/** Opens the project in a conversation that is not visible. */
async function withOpenProject(tab: TabChange, editor?: WorkspaceEditor) {
  const deleteProject = vi.fn(async () => ok(null))
  const mounted = await mountShell({ latex: { select: async () => ok(null), deleteProject } })
  const { workspace, deletion } = mounted.shell
  await mounted.show("a")
  const id = workspace.open({ module: "latex", targetID: "p" })
  // `tab` is spread last, so that a case can set `loading` back to true.
  workspace.patch(id, { loading: false, ...tab })
  if (editor) workspace.editors.set(id, editor)
  // Conversation "a" with the project's tab is now hidden, so a deletion that looked only at
  // visible tabs would miss it.
  await mounted.show("b")
  return { ...mounted, workspace, deletion, deleteProject }
}

test("a session's selections are sent in order, and a failed one is repeated before a prompt", async () => {
  const slow = Promise.withResolvers<never>()
  const scope = sessionPanelKey("test", "u1", "/论文", "s")
  const select = vi.fn<LatexBridge["select"]>(async () => ok(null))
  const bridge = { latex: { select } }
  const paths = () => select.mock.calls.map(([selection]) => selection?.path)
  // The first write is rejected as a whole, the second gets a refusal as its answer, and later
  // ones succeed.
  select.mockReturnValueOnce(slow.promise).mockResolvedValueOnce({ ok: false, code: "timeout" })

  void selectLatex(bridge, scope, file("引言.tex"))
  const second = selectLatex(bridge, scope, file("方法.tex"))
  // The second write waits for the first to settle, so only one path has been sent so far.
  await expect.poll(paths).toEqual(["引言.tex"])
  // A failed write must not block the queue: the second one is still sent, and then fails for its
  // own reason.
  slow.reject(new Error("offline"))
  await expect(second).rejects.toThrow("timeout")
  // Source and target are the same scope, whose last write has failed, so 方法.tex is sent once
  // more.
  await captureLatexSelection(bridge, scope)(scope)
  // Sends nothing, because the selected file belongs to project "p". The next call matches and
  // sends null, the undefined at the end of the list.
  clearLatexSelection(bridge, scope, "other")
  clearLatexSelection(bridge, scope, "p")
  await flushLatexSelection(bridge, scope)
  expect(paths()).toEqual(["引言.tex", "方法.tex", "方法.tex", undefined])
})

test("a draft whose file was closed sends no selection, unless its session has already received that file", async () => {
  const draft = sessionPanelKey("test", "u1", "/论文", "", "d")
  const session = sessionPanelKey("test", "u1", "/论文", "s")
  const select = vi.fn<LatexBridge["select"]>(async () => ({ ok: false, code: "timeout" }))
  const bridge = { latex: { select } }
  // The scope has no session yet, so the selection is stored and the promise resolves without a
  // call of `select`.
  await selectLatex(bridge, draft, file("引言.tex"))
  const first = captureLatexSelection(bridge, draft)
  clearLatexSelection(bridge, draft, "p")
  // The captured value is null and the session has no entry, so there is nothing to clear. The
  // draft's entry is then removed.
  await captureLatexSelection(bridge, draft)(session)
  expect(select).not.toHaveBeenCalled()

  // Stores an entry again, since a draft without one would have nothing to carry over. `first`
  // still holds the older entry with 引言.tex.
  await selectLatex(bridge, draft, null)
  await expect(first(session)).rejects.toThrow("timeout")
  // This time null is sent, because the attempt before left an entry for the session, even though
  // it failed.
  await expect(captureLatexSelection(bridge, draft)(session)).rejects.toThrow("timeout")
  expect(select.mock.calls.map(([selection]) => selection?.path)).toEqual(["引言.tex", undefined])
})

test.each<[string, TabChange, WorkspaceEditor?]>([
  ["is loading", { loading: true }],
  ["has unsaved text but no editor", { dirty: true }],
  ["can't be saved", {}, { dirty: () => true, save: async () => false }],
  ["refuses", {}, { dirty: () => false, save: async () => true, prepareDelete: async () => false }]
])("a project is not deleted if its tab %s", async (_, tab, editor) => {
  const { deletion, deleteProject } = await withOpenProject(tab, editor)
  expect(await deletion.remove("p", "u1")).toEqual({ ok: false, code: "locked" })
  // The lock is released after a refusal, so the user can try again.
  expect([deleteProject.mock.calls, deletion.locked("p")]).toEqual([[], false])
})

test("deleting a project saves it first, runs only once, and closes its tabs", async () => {
  let isDirty = true
  const { deletion, workspace } = await withOpenProject(
    {},
    { dirty: () => isDirty, save: async () => !(isDirty = false) }
  )
  // Both calls start before either finishes. The first takes the lock, saves and deletes, and the
  // second is refused at once.
  const answers = await Promise.all([deletion.remove("p", "u1"), deletion.remove("p", "u1")])
  expect([answers, workspace.state.tabs]).toEqual([[ok(null), { ok: false, code: "locked" }], []])
})

test("nothing is deleted if the account changes during the save", async () => {
  const prepared = Promise.withResolvers<boolean>()
  const editor = { dirty: () => false, save: async () => true, prepareDelete: () => prepared.promise }
  const { deletion, deleteProject, report } = await withOpenProject({}, editor)
  const removing = deletion.remove("p", "u1")
  // The account changes while `prepareDelete` is still open. Its later true therefore no longer
  // leads to a deletion.
  report({ ...ACCOUNT, userID: "u2" })
  prepared.resolve(true)
  expect([await removing, deleteProject.mock.calls]).toEqual([{ ok: false, code: "account-changed" }, []])
})
