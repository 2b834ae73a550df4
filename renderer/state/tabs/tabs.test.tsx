import { useLocation, useNavigate } from "@solidjs/router"
import { onCleanup, type ParentProps } from "solid-js"
import { expect, onTestFinished, test, vi } from "vitest"
import { GLOBAL_STORAGE, storeName } from "#common/page-store/store-name.ts"
import { flushPersisted } from "#renderer/platform/storage/persisted.ts"
import { ManagedWorkspacesProvider } from "#renderer/state/project/managed-workspaces.ts"
import { sessionHref } from "#renderer/state/route/address.ts"
import { MAX_CLOSED_TABS } from "#renderer/state/tabs/closed.ts"
import { notifySessionTabsRemoved } from "#renderer/state/tabs/removed.ts"
import { TabsProvider, useTabs } from "#renderer/state/tabs/tabs.ts"
import { type DraftTab, migrateTabs, tabHref, tabKey } from "#renderer/state/tabs/window-tab.ts"
import { ServerProvider } from "#renderer/sync/server/list/server-connections.ts"
import { createDisk, createTestPlatform, mountValue } from "#renderer/test/platform.tsx"
import { TestRouter } from "#renderer/test/router.tsx"

const place = { server: "local", directory: "/论文" }
const session = (sessionId: string, server = "local") => ({ type: "session", server, sessionId }) as const

const ownFolder = (draftID: string) => `/应用/workspaces/${draftID}`

const wrapper = (props: ParentProps) => (
  <ServerProvider defaultServer="local">
    <TestRouter>
      <ManagedWorkspacesProvider
        identity="林"
        authorized
        inspect={() => Promise.resolve({ managed: false })}
        ensure={(draftID) => Promise.resolve(ownFolder(draftID))}
      >
        <TabsProvider>{props.children}</TabsProvider>
      </ManagedWorkspacesProvider>
    </TestRouter>
  </ServerProvider>
)

async function openWindow(sessions: string[] = [], shown?: string, disk = createDisk()) {
  const platform = createTestPlatform({}, disk)
  const use = () => ({ tabs: useTabs(), location: useLocation(), navigate: useNavigate() })
  const { value, unmount } = await mountValue(use, { platform, wrapper })
  const { tabs, location } = value
  const href = () => location.pathname + location.search
  for (const id of sessions) tabs.addSessionTab(session(id))
  if (shown) tabs.select(session(shown))
  if (shown) await expect.poll(href).toBe(sessionHref("local", shown))

  async function promptOf(tab: DraftTab) {
    const [prompt, update, ready] = tabs.state(tab, "prompt", () =>
      tabs.draftPrompt(tab.draftID, {
        initial: (seed): { text: string; mode?: string } => ({ text: seed?.prompt ?? "" }),
        text: ({ text }) => text,
        renew: (prompt) => delete prompt.mode
      })
    )
    const canWriteAtOnce = ready()
    await ready.promise
    return {
      prompt,
      canWriteAtOnce,
      type: (text: string) => update((draft) => (draft.text = text)),
      setMode: (mode: string) => update((draft) => (draft.mode = mode))
    }
  }

  return {
    ...value,
    href,
    promptOf,
    names: () => tabs.store.map((tab) => (tab.type === "draft" ? "draft" : tab.sessionId)).join(" "),
    storedPrompts: () => flushPersisted(platform).then(() => [...disk.drafts.values()]),
    close: () => (unmount(), flushPersisted(platform))
  }
}

test.each([
  { shown: "b", closed: [1], left: "a c d", next: "c" },
  { shown: "d", closed: [3], left: "a b c", next: "c" },
  { shown: "d", closed: [0], left: "b c d", next: "d" },
  { shown: "b", closed: [1, 2], left: "a d", next: "d" },
  { shown: "c", closed: [0, 2, 2, 3], left: "b", next: "b" }
])(
  "closing the tabs $closed at the same time while $shown is shown leaves $left and shows $next",
  async ({ shown, closed, left, next }) => {
    const { tabs, names, href } = await openWindow(["a", "b", "c", "d"], shown)
    await Promise.all(closed.map(tabs.closeTab))
    expect([names(), href()]).toEqual([left, sessionHref("local", next)])
    expect(tabs.recent()).toEqual(session(next))
  }
)

test("closing the last tab opens a draft in its directory or the start page, and disposes the tab's state", async () => {
  const { tabs, href } = await openWindow(["a"], "a")
  const ended = vi.fn()
  tabs.state(session("a"), "terminal", () => onCleanup(ended))
  await tabs.closeTab(0)
  expect([href(), ended.mock.calls.length]).toEqual(["/", 1])

  await tabs.reopenClosedTab()
  tabs.rememberSessionInfo(session("a"), { title: "引言", directory: "/论文" })
  await tabs.closeTab(0)
  expect(tabs.store).toEqual([{ type: "draft", ...place, draftID: expect.any(String) }])
  expect([tabs.current(), tabs.info]).toEqual([tabs.store[0], {}])
})

test("a draft keeps its text and position after a restart and after it was closed and reopened", async () => {
  const disk = createDisk()
  const before = await openWindow(["a"], "a", disk)
  const draft = await before.tabs.newDraft(place, "\n 你好\n世界")
  expect((await before.promptOf(draft)).canWriteAtOnce).toBe(true)
  before.tabs.addSessionTab(session("b"))
  await expect.poll(before.names).toBe("a draft b")
  await before.close()

  const { tabs, names, href, promptOf } = await openWindow([], undefined, disk)
  expect([names(), tabs.info[tabKey(draft)]?.title, tabs.recent()]).toEqual(["a draft b", "你好", draft])
  await tabs.closeTab(1)
  await tabs.reopenClosedTab()
  expect([names(), href()]).toEqual(["a draft b", tabHref(draft)])
  // Typing must wait for the stored text, which would otherwise overwrite it.
  expect(await promptOf(draft)).toMatchObject({ canWriteAtOnce: false, prompt: { text: "\n 你好\n世界" } })
})

test("a closed draft keeps its text until it is discarded and can no longer be reopened", async () => {
  const others = Array.from({ length: 2 * MAX_CLOSED_TABS }, (_, index) => `s${index}`)
  const { tabs, promptOf, storedPrompts } = await openWindow(others, "s0")
  const draft = await tabs.newDraft(place, "你好")
  await promptOf(draft)
  const closeLast = () => tabs.closeTab(tabs.store.length - 1)
  for (let count = 0; count <= MAX_CLOSED_TABS; count++) await closeLast()
  expect([tabs.listedDrafts(), await storedPrompts()]).toEqual([[draft], ['{"text":"你好"}']])

  const restore = await tabs.discardDraft(draft)
  expect(tabs.listedDrafts()).toEqual([])
  restore()
  expect([tabs.listedDrafts(), tabs.info[tabKey(draft)]?.title]).toEqual([[draft], "你好"])
  await tabs.discardDraft(draft)
  await closeLast()
  expect([await storedPrompts(), tabs.info]).toEqual([[], {}])
})

test("a text that could not be sent is listed, though its draft was closed meanwhile", async () => {
  const { tabs, promptOf } = await openWindow(["a"])
  const draft = await tabs.newDraft(place, "你好")
  const { type } = await promptOf(draft)
  type("")
  await tabs.closeTab(1)
  expect(tabs.listedDrafts()).toEqual([])
  type("你好")
  expect(tabs.listedDrafts()).toEqual([draft])
})

test("a new tab shows the blank draft of its project, and typing a text changes the list of drafts once", async () => {
  const { tabs, names, promptOf } = await openWindow(["a"], "a")
  tabs.rememberSessionInfo(session("a"), { title: "引言", directory: "/论文" })
  const first = await tabs.newTab()
  const { prompt, type, setMode } = await promptOf(first!)
  setMode("shell")
  await tabs.select(session("a"))
  const lists = new Set([tabs.listedDrafts()])
  expect([await tabs.newTab(), names(), prompt.mode]).toEqual([first, "a draft", undefined])
  await tabs.select(session("a"))
  for (const text of ["写", "写引", "写引言"]) {
    type(text)
    lists.add(tabs.listedDrafts())
  }
  expect([...lists]).toEqual([[], [first]])
  expect([(await tabs.newTab())?.draftID === first!.draftID, names()]).toEqual([false, "a draft draft"])
  await tabs.newDraft({ ...place, directory: "/基金" })
  expect([(await tabs.newTab())?.directory, names()]).toEqual(["/基金", "a draft draft draft"])
})

test("a new tab beside a conversation without a project gets a folder of its own", async () => {
  const { tabs } = await openWindow(["a"], "a")
  tabs.rememberSessionInfo(session("a"), { title: "引言", directory: ownFolder(crypto.randomUUID()) })
  const [draft, again] = await Promise.all([tabs.newTab(), tabs.newTab()])
  expect(draft?.directory).toBe(ownFolder(draft!.draftID))
  expect(again).toBe(draft)
  await tabs.select(session("a"))
  expect(await tabs.newTab()).toEqual(draft)
})

test("holding the shortcut that closes tabs opens many blank drafts, but deletes no draft with text", async () => {
  const { tabs, promptOf, storedPrompts } = await openWindow()
  await promptOf(await tabs.newDraft(place, "你好"))
  for (let press = 0; press < 2 * MAX_CLOSED_TABS; press++) {
    await tabs.closeTab(0)
    await expect.poll(tabs.current, { interval: 1 }).toBeDefined()
  }
  expect(await storedPrompts()).toEqual(['{"text":"你好"}'])
})

test("a sent draft is replaced by its session in the same place, and a late write doesn't restore its text", async () => {
  const { tabs, names, href, promptOf, storedPrompts } = await openWindow()
  const draft = await tabs.newDraft(place, "你好")
  const { type } = await promptOf(draft)
  tabs.addSessionTab(session("other"))
  tabs.addSessionTab(session("new"))
  const promoted = tabs.promoteDraft(draft.draftID, session("new"))
  expect(tabs.promotedDraft(draft.draftID)).toEqual(session("new"))
  await promoted
  type("迟到的附件")
  expect([names(), href(), await storedPrompts()]).toEqual(["new other", sessionHref("local", "new"), []])
})

test.each([0, 1, 2, 3])("a draft that is aborted after %i microtasks leaves nothing behind", async (turns) => {
  const { tabs, names, href } = await openWindow(["a"], "a")
  const abort = new AbortController()
  const draft = tabs.newDraft(place, "你好", undefined, { signal: abort.signal })
  for (let turn = 0; turn < turns; turn++) await Promise.resolve()
  abort.abort(new Error("太迟"))
  await expect(draft).rejects.toThrow("太迟")
  expect([names(), href()]).toEqual(["a", sessionHref("local", "a")])
})

test("the tabs of deleted sessions are closed on all servers and can't be reopened", async () => {
  const { tabs, names, href } = await openWindow(["a", "b", "c", "d"], "b")
  tabs.addSessionTab(session("far", "http://far"))
  await tabs.closeTab(2)
  notifySessionTabsRemoved({ directory: "/论文", sessionIDs: ["b", "c", "far"] })
  await tabs.reopenClosedTab()
  await expect.poll(() => [names(), href()]).toEqual(["a d", sessionHref("local", "d")])
})

test("a subagent's session is shown in its root session's tab, which closes if the subagent's session is deleted", async () => {
  const { tabs, names, href, navigate } = await openWindow(["a", "b"], "a")
  navigate(sessionHref("local", "child"))
  await expect.poll(href).toContain("child")
  expect(tabs.current()).toEqual(session("a"))
  await tabs.removeSessionTab(session("child"))
  expect([names(), href()]).toEqual(["b", sessionHref("local", "b")])
})

test("a new order that doesn't contain every tab is ignored", async () => {
  const { tabs, names } = await openWindow(["a", "b", "c"], "a")
  const reorder = (...ids: string[]) => tabs.reorder(ids.map((id) => tabKey(session(id))))
  reorder("c", "gone", "a", "b")
  reorder("a", "a", "b")
  expect(names()).toBe("c a b")
})

test("damaged and duplicate stored tabs are dropped", () => {
  const stored = [
    null,
    { type: "session", sessionId: "a", extra: 1 },
    session("a"),
    { ...session("b"), server: 1 },
    { type: "draft", draftID: "d" }
  ]
  expect(migrateTabs(stored, "local")).toEqual([session("a")])
})

test("damaged stored titles are dropped", async () => {
  const disk = createDisk()
  const info = { title: "引言", directory: "/论文" }
  const stored = { a: { ...info, title: 7 }, b: { title: "引言" }, c: null, d: info }
  disk.items.set(`${storeName("window", "window-1")}:tabs.info`, JSON.stringify(stored))
  expect((await openWindow([], undefined, disk)).tabs.info).toEqual({ d: info })
})

test("the drafts of a closed window move to exactly one other window, one without a tab stays without", async () => {
  const disk = createDisk()
  const tab = { type: "draft", draftID: "a", ...place }
  const untabbed = { ...tab, draftID: "b" }
  const written = {
    a: { windowID: "closed", tab, title: "写了一半" },
    b: { windowID: "closed", tab: untabbed, title: "写了几个字", closed: true },
    damaged: null
  }
  disk.items.set(`${GLOBAL_STORAGE}:tabs.written`, JSON.stringify(written))
  const hasFocus = vi.spyOn(document, "hasFocus").mockReturnValue(true)
  onTestFinished(() => hasFocus.mockRestore())
  async function open(windowID: string) {
    const platform = createTestPlatform({ windowID }, disk)
    const { value: tabs } = await mountValue(useTabs, { platform, wrapper })
    tabs.addSessionTab(session(windowID))
    return tabs
  }
  const windows = [await open("left"), await open("right")]
  const drafts = () => windows.flatMap(({ store }) => store.filter(({ type }) => type === "draft"))
  dispatchEvent(new Event("focus"))
  await expect.poll(drafts).not.toEqual([])
  await navigator.locks.request(`store:${JSON.stringify([GLOBAL_STORAGE, "tabs.written", false])}`, () => {})
  expect(drafts()).toEqual([tab])
  expect(windows.flatMap(({ listedDrafts }) => listedDrafts())).toEqual([tab, untabbed])
})
