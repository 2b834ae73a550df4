/*
 * Runs the tab store against a mock host for the native views and checks what the user would
 * notice: which tabs exist, which one is active, and when views are hidden or closed.
 * Conversations are scopes of one account, so a test changes conversation with `switchScope` and
 * comes back to see what was kept. Asynchronous closes are awaited or held open on purpose,
 * because the store must cope with a change of conversation in between. The last test follows the
 * visits that activating a tab records in local storage.
 */
import { expect, onTestFinished, test, vi } from "vitest"
import { listenTo } from "#renderer/platform/event/window.ts"
import { createTabsHost } from "#renderer/test/shell.ts"
import { recentsScope, sessionPanelKey } from "#renderer/workbench/scope-key.ts"
import { forgetDocumentVisit, legacyWordVisits, readDocumentVisits } from "#renderer/workbench/tabs/visits.ts"
import { createWorkspaceTabs } from "#renderer/workbench/tabs/workspace-tab-store.ts"

const scope = (sessionID: string) => sessionPanelKey("test", "u1", "/论文", sessionID)
const latex = (targetID: string, targetPath?: string) => ({ module: "latex", targetID, targetPath }) as const
const writing = (targetID: string) => ({ module: "writing", targetID }) as const

/**
 * Without `openHome`, a request without a document opens a tab for the module's home instead of
 * calling back.
 */
function setUp(openHome?: (filter: string) => void) {
  localStorage.clear()
  const host = createTabsHost()
  const reveal = vi.fn()
  const tabs = createWorkspaceTabs({ workspaceTabs: host }, reveal, openHome)
  // The store starts with an empty scope, so this first switch already calls `host.hide` once.
  // Tests that count calls clear the mock first.
  tabs.switchScope(scope("a"))
  return { tabs, host, reveal, targets: () => tabs.visibleTabs().map((tab) => tab.targetID) }
}

test("a target has only one tab, also with another file or the module's former name", () => {
  const { tabs } = setUp()
  const project = tabs.open(latex("p", "main.tex"))
  const document = tabs.open(writing("d"))
  expect([tabs.open({ module: "word", targetID: "d" }), tabs.open(latex("p", "引言.tex"))]).toEqual([document, project])
  expect(tabs.activeTab()).toMatchObject({ id: project, targetPath: "引言.tex", loading: true })
  // The third argument skips the search for an existing tab, so project p now has two. The review
  // on the next line has its own key, which makes four tabs.
  tabs.open(latex("p"), true, true)
  tabs.open({ ...writing("d"), manuscriptReview: true })
  expect(tabs.visibleTabs()).toHaveLength(4)
  // The review was activated last, but reviews are not stored as the recent tab of a module, so
  // the document itself comes back.
  tabs.selectModule("writing")
  expect(tabs.state.activeID).toBe(document)
})

test("a tab that switches to another document loses its title, and a field set to undefined is cleared", () => {
  const { tabs } = setUp()
  const id = tabs.open({ ...writing("d"), title: "综述" })
  // The same target id doesn't count as a switch, so the title stays.
  tabs.patch(id, { targetID: "d", jobID: "j" })
  expect(tabs.activeTab()?.title).toBe("综述")
  tabs.patch(id, { targetID: "e", jobID: undefined })
  expect([tabs.activeTab()?.title, tabs.activeTab()?.jobID]).toEqual([undefined, undefined])
})

test("a tool neither activates an open tab nor reopens a closed one", async () => {
  const { tabs } = setUp()
  const first = tabs.open(writing("d"))
  const second = tabs.open(writing("e"))
  expect([tabs.openTask(writing("d")), tabs.state.activeID]).toEqual([first, second])
  await tabs.close(first)
  expect(tabs.openTask(writing("d"))).toBeUndefined()
  const again = tabs.open(writing("d"))
  expect(tabs.openTask(writing("d"))).toBe(again)
  await tabs.close(again)
  // Closed targets are remembered per conversation, so a tool may open d here although the user
  // has closed it in the first one.
  tabs.switchScope(scope("b"))
  expect(tabs.openTask(writing("d"))).toBe(tabs.activeTab()?.id)
  expect(tabs.visibleTabs()).toHaveLength(1)
})

test("a native view stays visible when its draft becomes a session", () => {
  const { tabs, host } = setUp()
  const id = tabs.open(writing("d"))
  host.hide.mockClear()
  // The scope that is adopted is the visible one, so this takes the path through `switchScope`
  // that skips hiding.
  tabs.adoptScope(scope("a"), scope("b"))
  expect([tabs.state.activeID, host.hide.mock.calls.length]).toEqual([id, 0])
  tabs.switchScope(scope("c"))
  expect(host.hide).toHaveBeenCalledOnce()
})

test("closing the active tab activates the last one, and closing the last one hides the views", async () => {
  const { tabs, host, reveal } = setUp()
  const first = tabs.open(writing("d"))
  const second = tabs.open(writing("e"))
  const third = tabs.open(latex("p"))
  tabs.activate(first)
  await tabs.close(first)
  expect(tabs.state.activeID).toBe(third)
  await tabs.close(second)
  host.hide.mockClear()
  await tabs.close(third)
  expect([tabs.state.activeID, reveal.mock.lastCall, host.hide.mock.calls.length]).toEqual(["", [null], 1])
  // The third tab is missing because LaTeX tabs close without a call to the host.
  expect(host.close.mock.calls.map(([id]) => id)).toEqual([first, second])
})

test.each([
  ["the save fails", async () => false],
  ["the save throws", () => Promise.reject(new Error("offline"))],
  ["the user typed during the save", async () => true]
])("a tab with unsaved text stays open if %s, until the text is discarded", async (_, save) => {
  const { tabs } = setUp()
  const id = tabs.open(latex("p"))
  const discard = vi.fn()
  // `dirty` stays true even after a successful save. That stands for typing during the save, and
  // makes the third case fail too.
  tabs.editors.set(id, { dirty: () => true, save, discard })
  // The elements are evaluated in order, so the state is read after the close has ended.
  expect([await tabs.close(id), tabs.state.errorID, tabs.state.closingID]).toEqual([false, id, ""])
  expect([await tabs.close(id, true), tabs.state.errorID, discard.mock.calls.length]).toEqual([true, "", 1])
})

test.each([
  { isGone: true, left: [] },
  { isGone: false, left: ["d"] }
])(
  "a close that ends after a change of conversation still removes the tab if its page is gone: $isGone",
  async ({ isGone, left }) => {
    const { tabs, host, targets } = setUp()
    const answer = Promise.withResolvers<boolean>()
    host.close.mockReturnValue(answer.promise)
    const id = tabs.open(writing("d"))
    const closing = tabs.close(id)
    // The first close still waits for the host, and a second one is refused until then.
    expect(await tabs.close(id)).toBe(false)
    tabs.switchScope(scope("b"))
    const other = tabs.open(writing("e"))
    answer.resolve(isGone)

    // The switch made the pending close stale, so even a refusal by the host sets no error in the
    // conversation that is now visible.
    expect([await closing, tabs.state.activeID, tabs.state.errorID]).toEqual([isGone, other, ""])
    expect(tabs.openTask(writing("d"))).toBeDefined()
    tabs.switchScope(scope("a"))
    // The first conversation remembered the id of its active tab. If that tab is gone, it has no
    // owner any more and the active id becomes empty.
    expect([targets(), tabs.state.activeID]).toEqual([left, isGone ? "" : id])
  }
)

test("deleting a project closes its tabs in all conversations", () => {
  const openHome = vi.fn()
  const { tabs, targets } = setUp(openHome)
  const document = tabs.open(writing("d"))
  const hidden = tabs.open(latex("p"))
  tabs.switchScope(scope("b"))
  tabs.open(latex("p"))
  // Each conversation has its own recent LaTeX tab, so opening p in the second one doesn't
  // deselect this one.
  expect(tabs.isLatexSelected(hidden)).toBe(true)

  tabs.removeLatexProject("p")
  expect([targets(), tabs.state.activeID, openHome.mock.calls]).toEqual([[], "", [["latex"]]])
  tabs.switchScope(scope("a"))
  // The remembered active tab was the deleted project, so its place went to the remaining
  // document. Tools can't bring the project back here.
  expect([targets(), tabs.state.activeID, tabs.openTask(latex("p"))]).toEqual([["d"], document, undefined])
})

test("an account has one list of visits, which survives a full storage", () => {
  const { tabs } = setUp()
  const heard = vi.fn()
  const recents = recentsScope("test", "u1")
  const visits = () => readDocumentVisits(recents).map(({ kind, id }) => `${kind} ${id}`)
  onTestFinished(listenTo("quorvel:documents-recents", heard))
  tabs.open(writing("d"))
  tabs.switchScope(scope("b"))
  tabs.open(latex("p"))
  tabs.open({ module: "review", targetID: "r" })
  const full = vi.spyOn(Storage.prototype, "setItem").mockImplementation(() => {
    throw new DOMException("full", "QuotaExceededError")
  })
  // Until now the order is latex p, word d. Finding word d first below shows that the visit was
  // kept although the write to storage threw.
  tabs.open(writing("d"))
  full.mockRestore()
  // Three events for four opened tabs, since the review isn't recorded.
  expect([visits(), heard.mock.calls.length]).toEqual([["word d", "latex p"], 3])
  forgetDocumentVisit(recents, "word", "d")
  expect([visits(), readDocumentVisits(recentsScope("test", "u2"))]).toEqual([["latex p"], []])

  const older = Array.from({ length: 30 }, (_, index) => `d${index}`)
  localStorage.setItem("quorvel.word.recent.b.u1", JSON.stringify(["", 7, ...older]))
  // The empty string and the number are filtered out before the cut, so they don't use up two of
  // the 20 places.
  expect(legacyWordVisits("b", "u1")).toEqual(older.slice(0, 20))
})
