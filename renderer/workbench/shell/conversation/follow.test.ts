/*
 * Checks that panels, tabs, documents and selection stay with their own conversation across
 * switches, restarts, account changes and the step from draft to session. Every test but the last
 * mounts a shell, announces conversations through its show function and compares the resulting
 * state; the last drives the queue alone. A restart is an unmount followed by a second mount with
 * true as second argument, so what was open must come back from local storage. The draft tests
 * keep to one order: prepare the session, announce it, then show its page.
 */
import { createEffect, createRoot } from "solid-js"
import { expect, onTestFinished, test, vi } from "vitest"
import { sendEvent } from "#renderer/platform/event/window.ts"
import { SessionDocumentRegistry } from "#renderer/session/documents/registry.ts"
import { announceQuorvelSessionCreated, captureQuorvelSessionPreparation } from "#renderer/state/tabs/preparation.ts"
import { ACCOUNT, DIRECTORY, infoOf, mountShell, ok } from "#renderer/test/shell.ts"
import { selectLatex } from "#renderer/workbench/latex/selection.ts"
import type { LatexBridge } from "#renderer/workbench/shell/bridge.ts"
import { createSessionScopeQueue } from "#renderer/workbench/shell/conversation/queue.ts"
import { forgetStoredPanels } from "#renderer/workbench/shell/conversation/stored-panels.ts"

const PROJECT = { module: "latex", targetID: "p" } as const
/**
 * The account is captured by this call, not when the returned function runs with the session's id.
 * A test can therefore change the account between the two steps.
 */
const prepareDraft = () => captureQuorvelSessionPreparation({ directory: DIRECTORY, draftID: "d1", serverURL: "" })

test("each conversation has its own panels and tabs, and all of them switch in one step", async () => {
  const browser = { claim: async () => false, setDownloadPath: vi.fn(async (_directory: string) => {}) }
  const { shell, show } = await mountShell({ browser })
  const { state, workspace } = shell
  await show("a")
  shell.openPanel("files")
  workspace.open(PROJECT)
  // Moves the dock away from its default of false, so the comparison below can tell whether the
  // value was restored or merely reset.
  shell.toggleDock()

  const seen: unknown[] = []
  // The effect runs once per batch. Three switches' worth of state must give exactly three
  // entries, and a switch that set its fields one after another would add mixed ones.
  createRoot((dispose) => {
    onTestFinished(dispose)
    createEffect(() =>
      seen.push([
        state.conversationID,
        state.panel,
        [...state.utilityTabs],
        state.dockCollapsed,
        workspace.activeTab()?.targetID
      ])
    )
  })
  await show({ id: "b", directory: "/实验" })
  await show("a")
  const first = ["a", "latex", ["files"], true, "p"]
  expect(seen).toEqual([first, ["b", null, [], false, undefined], first])
  expect(browser.setDownloadPath.mock.calls.flat()).toEqual([DIRECTORY, "/实验", DIRECTORY])

  // The folder is on another computer and has no local path, so the download folder becomes an
  // empty string instead of the conversation's directory.
  const elsewhere = { computer: "实验室", localPath: undefined, files: undefined }
  await show({ id: "c", elsewhere })
  expect(shell.elsewhere()).toBe(elsewhere)
  // The page of the conversation was created again.
  const next = { ...elsewhere }
  // Id and directory are unchanged, so only the signal is replaced. The conversation is not
  // entered again and no download folder is set.
  await show({ id: "c", elsewhere: next })
  await expect.poll(() => shell.elsewhere()).toBe(next)
  const localPath = String.raw`\\wsl.localhost\Ubuntu\论文`
  await show({ id: "d", elsewhere: { computer: undefined, localPath, files: undefined } })
  await show("a")
  expect(shell.elsewhere()).toBeUndefined()
  // Calls 0 to 2 belong to the switches above. Conversation c adds one empty string although it
  // was shown twice, d adds its local path, and a adds its own directory.
  expect(browser.setDownloadPath.mock.calls.slice(3).flat()).toEqual(["", localPath, DIRECTORY])
})

test("closing the documents home restores the previous panel, even after a restart", async () => {
  const first = await mountShell()
  await first.show("a")
  first.shell.workspace.open(PROJECT)
  first.shell.openDocuments()
  first.shell.showConversation({ sessionID: "a" })
  expect(first.shell.state.panel).toBe("latex")
  // Leaves the home open at unmount, so both the home and the panel beneath it have to survive the
  // restart.
  first.shell.openDocuments()
  first.unmount()

  const { shell, show } = await mountShell({}, true)
  await show("a")
  expect(shell.state.panel).toBe("documents")
  shell.showConversation()
  expect(shell.state.panel).toBe("latex")
  shell.openDocuments()
  // With its only tab closed, the panel beneath the home has no content left, so closing the home
  // must give null rather than an empty latex panel.
  await shell.workspace.close(shell.workspace.state.activeID)
  shell.showConversation()
  expect(shell.state.panel).toBe(null)
})

test("panels and tabs are restored after a restart, unless the session was deleted or the stored data is damaged", async () => {
  const first = await mountShell()
  await first.show("a")
  first.shell.openPanel("question", { scholarPath: "/scholar" })
  first.shell.openPanel("files", { openFile: "图/热岛.png" })
  first.shell.workspace.open({ ...PROJECT, title: "博士论文" })
  first.shell.workspace.patch(first.shell.workspace.state.activeID, { place: { path: "方法.tex", mode: "split" } })
  // With false the new tab stays in the background, so p is still the active tab after the
  // restart.
  first.shell.workspace.open({ module: "latex", targetID: "q" }, false)
  first.shell.toggleDock()
  await first.show("b")
  first.shell.openDocuments("latex")
  await first.show("c")
  first.unmount()

  const { shell, show, unmount } = await mountShell({}, true)
  await show("a")
  expect(shell.state).toMatchObject({
    panel: "latex",
    utilityTabs: ["question", "files"],
    scholarPath: "/scholar",
    openFile: "图/热岛.png",
    dockCollapsed: true
  })
  expect(shell.workspace.activeTab()).toMatchObject({
    title: "博士论文",
    targetPath: "方法.tex",
    place: { mode: "split" }
  })
  expect(shell.workspace.visibleTabs().map(({ targetID }) => targetID)).toEqual(["p", "q"])
  await show("b")
  expect(shell.state).toMatchObject({ panel: "documents", documentFilter: "latex", dockCollapsed: false })
  await show("c")
  expect([shell.state.panel, shell.workspace.visibleTabs()]).toEqual([null, []])

  unmount()
  const key = "quorvel.conversations.beside"
  // Puts values of the wrong type where a module and a mode are expected. The data is still valid
  // JSON, so parsing alone doesn't reveal the damage.
  const damaged = localStorage.getItem(key)!.replaceAll('"latex"', "7").replaceAll('"split"', "null")
  localStorage.setItem(key, damaged)
  // Conversation b stands for a deleted session, while a has only damaged data. Both must start
  // empty.
  forgetStoredPanels("b")
  const { shell: third, show: showThere } = await mountShell({}, true)
  for (const conversation of ["a", "b"]) {
    await showThere(conversation)
    expect([third.state.panel, third.workspace.visibleTabs()]).toEqual([null, []])
  }
})

test("a conversation whose document was deleted in the meantime has no empty panel", async () => {
  const { shell, show } = await mountShell()
  const { state, workspace } = shell
  await show("a")
  workspace.open(PROJECT)
  await show("b")
  const review = workspace.open({ module: "review", targetID: "r", manuscriptReview: true })
  workspace.open(PROJECT)
  await show("c")
  // The project goes while a and b are both hidden, so each still remembers latex as its panel. On
  // return, a has no tab left and gets null, while b falls back to its review tab.
  workspace.removeLatexProject("p")
  await show("a")
  expect([state.panel, workspace.activeTab()]).toEqual([null, undefined])
  await show("b")
  expect([state.panel, workspace.activeTab()?.id]).toEqual(["review", review])
})

// In the second row the session's directory differs from the draft's, so the two can be matched
// only by the draft's id.
test.each([
  ["its project", DIRECTORY],
  ["a new worktree", "/工作树"]
])("a draft that becomes a session in %s keeps its tabs, documents and selection", async (_, directory) => {
  const select = vi.fn<LatexBridge["select"]>(async () => ok(null))
  const execute = vi.fn(async () => ok({}))
  const { shell, show, bridge } = await mountShell({
    latex: { select },
    word: { execute, select: async () => ok(null) }
  })
  await show({ draftID: "d1" })
  const tab = shell.workspace.open(PROJECT)
  const draftScope = shell.workspace.state.scope
  SessionDocumentRegistry.recordSessionDocument("draft-d1", "latex", "p")
  await selectLatex(bridge, draftScope, { projectID: "p", path: "引言.tex" })
  // A draft has no session id to send the selection under, so it is held back until the session is
  // prepared.
  expect(select).not.toHaveBeenCalled()

  // The first handover fails, which must reject the preparation and leave the draft's scope in
  // place. The retry then sends the same selection again, hence two equal calls below.
  select.mockResolvedValueOnce({ ok: false, code: "network" })
  await expect(prepareDraft()("s", directory)).rejects.toThrow("无法把当前文档交给助手")
  expect(shell.workspace.state.scope).toBe(draftScope)
  await prepareDraft()("s", directory)
  const selected = [{ projectID: "p", path: "引言.tex" }, "s", "u1"]
  expect(select.mock.calls).toEqual([selected, selected])
  expect(execute).toHaveBeenCalledWith({ op: "adoptSessionProject", from: "draft-d1", to: "s" })

  announceQuorvelSessionCreated("s", directory, "d1")
  // Imitates the draft's page closing before the session's page opens. The empty announcement must
  // be ignored, or the panel would vanish in between.
  sendEvent("quorvel:session-changed", { id: undefined, directory: undefined })
  // The queue applies an announcement in the next frame, so checking earlier would pass without
  // testing anything.
  await new Promise(requestAnimationFrame)
  expect(shell.state.panel).toBe("latex")
  await show({ id: "s", directory })
  expect([shell.state.panel, shell.workspace.activeTab()?.id]).toEqual(["latex", tab])
  // The draft's old scope still counts as current after the adoption, so work that began under it
  // is not taken for another conversation's.
  expect(shell.workspace.matchesCurrentScope(draftScope)).toBe(true)
  expect(SessionDocumentRegistry.sessionDocuments("s")).toMatchObject([{ id: "p" }])
  // The tabs were moved, not copied, so the same draft id starts empty.
  await show({ draftID: "d1" })
  expect([shell.state.panel, shell.workspace.visibleTabs()]).toEqual([null, []])
})

test.each(["before", "after"])(
  "a draft that is left just %s its session is announced still gives its tabs to the session",
  async (when) => {
    const { shell, show } = await mountShell()
    await show({ draftID: "d1" })
    const tab = shell.workspace.open(PROJECT)
    await prepareDraft()("s")
    // Here the draft is already hidden when the session is announced, so its tabs are adopted at
    // once. In the other case they are adopted when the next conversation is shown.
    if (when === "before") await show("other")
    announceQuorvelSessionCreated("s", DIRECTORY, "d1")
    await show("other")
    expect([shell.state.panel, shell.workspace.visibleTabs()]).toEqual([null, []])
    await show("s")
    expect([shell.state.panel, shell.workspace.activeTab()?.id]).toEqual(["latex", tab])
  }
)

test("a draft without writing documents doesn't wait for the cloud", async () => {
  // This promise never settles, so a preparation that awaited it would hang until the test timed
  // out. The recorded document is a latex one, and only a writing document makes the preparation
  // wait.
  const execute = vi.fn(() => new Promise<never>(() => {}))
  const { show } = await mountShell({ word: { execute, select: async () => ok(null) } })
  await show({ draftID: "d1" })
  SessionDocumentRegistry.recordSessionDocument("draft-d1", "latex", "p")
  await prepareDraft()("s")
  expect(execute).toHaveBeenCalledOnce()
})

test("a conversation that is announced before the account is known gets the account's scope", async () => {
  const info = Promise.withResolvers<ReturnType<typeof infoOf>>()
  const { shell, show } = await mountShell({ info: () => info.promise })
  await show("a")
  info.resolve(infoOf(ACCOUNT))
  // Conversation a is announced only once. Its scope has to be computed again when the account
  // arrives.
  await expect.poll(() => shell.workspace.state.scope).toBe('["production","u1","session","a"]')
})

test("the same user id on another backend sees no tabs of the first, and a running preparation fails", async () => {
  const { shell, show, report } = await mountShell()
  await show("a")
  shell.workspace.open(PROJECT)
  // Only the name differs, so the account counts as the same and the open panel stays.
  report({ ...ACCOUNT, name: "李明博士" })
  expect([shell.state.account?.name, shell.state.panel]).toEqual(["李明博士", "latex"])

  await show({ draftID: "d1" })
  const prepare = prepareDraft()
  report({ ...ACCOUNT, backend: "https://other.test" })
  await expect(prepare("s")).rejects.toThrow("Account changed")
  await show("a")
  expect([shell.state.panel, shell.workspace.state.tabs]).toEqual([null, []])
})

test("selecting a conversation in the documents home closes the home", async () => {
  const { shell, show } = await mountShell()
  // Both conversations are left with the home open, so a still remembers it when the user selects
  // a from b.
  for (const id of ["a", "b"]) {
    await show(id)
    shell.openDocuments()
  }
  shell.showConversation({ sessionID: "a" })
  expect(shell.state.panel).toBeNull()
  // Arriving at a restores its remembered home, which the pending selection closes again. That
  // selection is then used up, so the home opened next stays open.
  await show("a")
  expect(shell.state.panel).toBeNull()
  shell.openDocuments()
  expect(shell.state.panel).toBe("documents")
})

test("only the last announced conversation is applied, even if the window gets no animation frames", async () => {
  // The callback is never called, as in a hidden window, so only the queue's 50 ms timer can apply
  // a value. Pushing b cancels the timer of a.
  const frames = vi.spyOn(window, "requestAnimationFrame").mockReturnValue(0)
  onTestFinished(() => frames.mockRestore())
  const applied: string[] = []
  const queue = createSessionScopeQueue((id: string) => applied.push(id))
  queue.push("a")
  queue.push("b")
  await expect.poll(() => applied).toEqual(["b"])
})
