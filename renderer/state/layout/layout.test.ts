/*
 * Tests the stored layout from its migration to the state of single sessions. Most tests mount the
 * storage and the session state through `start`, without the rest of the layout context. A restart
 * is simulated by mounting again with a new platform on the same disk, so whatever the second
 * mount shows must have been written by the first. Tests that depend on age replace the clock and
 * advance it by hand.
 */
import { expect, onTestFinished, test, vi } from "vitest"
import { base64Encode } from "#renderer/platform/base64.ts"
import type { Platform } from "#renderer/platform/platform.ts"
import { SessionStateKey } from "#renderer/platform/scope.ts"
import { flushPersisted, persisted } from "#renderer/platform/storage/persisted.ts"
import { Persist } from "#renderer/platform/storage/target.ts"
import { createLayoutStorage, DEFAULT_FILE_TREE_WIDTH, migrateLayout } from "#renderer/state/layout/record.ts"
import { MAX_SESSION_KEYS } from "#renderer/state/layout/session/prune.ts"
import {
  createLayoutSessionState,
  PENDING_MESSAGE_TTL_MS
} from "#renderer/state/layout/session/session-layout-state.ts"
import { createDisk, createTestPlatform, mountValue } from "#renderer/test/platform.tsx"

const slug = base64Encode("/论文")
/**
 * The ID is put after the encoded directory, so all these sessions belong to the same folder.
 */
const keyOf = (id: string) => SessionStateKey.from("local", `${slug}/${id}`)

/**
 * `withTab` is the ID of the one session that counts as having an open tab. By default, no session
 * used in these tests has one.
 */
async function start(platform: Platform = createTestPlatform(), withTab = "") {
  const { value, unmount } = await mountValue(
    () => {
      const storage = createLayoutStorage("local", "local")
      return { storage, ...createLayoutSessionState(storage, (key) => key === keyOf(withTab)) }
    },
    { platform }
  )
  // Waits for the stored record to be loaded, since a test would otherwise change or compare the
  // initial values.
  await value.storage[2].promise
  // Writes outstanding changes after unmounting, so the next `start` on this disk finds them.
  const stop = () => (unmount(), flushPersisted(platform))
  return { ...value, record: value.storage[0], stop }
}

function stopClock() {
  // Only `Date` is faked. Timers keep running, so storage that waits for one and `expect.poll`
  // still work.
  vi.useFakeTimers({ toFake: ["Date"] })
  onTestFinished(() => void vi.useRealTimers())
  return (ms: number) => vi.setSystemTime(Date.now() + ms)
}

test("after a restart, the layout of the least recently used session without a tab is dropped, but not its prompt", async () => {
  const disk = createDisk()
  const advance = stopClock()
  const platform = createTestPlatform({}, disk)
  const before = await start(platform)
  const ids = Array.from({ length: MAX_SESSION_KEYS }, (_, index) => `ses_${index}`)
  // Using "ses_1" a second time makes it the most recent. From the oldest, the order is then
  // "ses_0", "ses_2", "ses_3" and so on, with "ses_1" last.
  for (const id of [...ids, "ses_1"]) {
    // Gives each use its own time, as equal times would leave the order of age open.
    advance(1)
    before.tabs(keyOf(id)).open("file://a.md")
    const targetOf = (key: string) => Persist.serverSession("local", "/论文", id, key)
    // Stores the session's ID as text in two places, the prompt and the file view, so that the
    // disk shows later which of them survived.
    for (const target of [Persist.prompt(targetOf("prompt")), targetOf("file-view")]) {
      const [, update, ready] = persisted(target, { text: "" }, platform)
      await ready.promise
      update((draft) => (draft.text = id))
    }
  }
  await before.stop()

  const after = await start(createTestPlatform({}, disk), "ses_0")
  // One session more than `MAX_SESSION_KEYS` forces one out. "ses_0" is the oldest but has a tab,
  // so "ses_2" has to go.
  after.view(keyOf("ses_new"))
  expect(ids.filter((id) => !after.record.sessionView[keyOf(id)] && !after.record.sessionTabs[keyOf(id)])).toEqual([
    "ses_2"
  ])
  const lostIn = (texts: Map<string, string>) => ids.filter((id) => ![...texts.values()].includes(`{"text":"${id}"}`))
  // The file view of "ses_2" disappears from the items, while its prompt stays among the drafts.
  // The check is repeated because stored data may be removed later than the record.
  await expect.poll(() => [lostIn(disk.items), lostIn(disk.drafts)]).toEqual([["ses_2"], []])
})

test("dropping the layout of a directory keeps its terminals", async () => {
  const platform = createTestPlatform()
  const { view, record } = await start(platform)
  const target = Persist.serverWorkspace("local", "/论文", "terminal")
  const [terminals, update] = persisted(target, { all: [] as string[] }, platform)
  update((draft) => draft.all.push("pty_1"))
  const directoryKey = SessionStateKey.from("local", slug)
  // The directory's own key is used first and is followed by `MAX_SESSION_KEYS` sessions, which
  // makes it the oldest of one key too many.
  for (const key of [directoryKey, ...Array.from({ length: MAX_SESSION_KEYS }, (_, index) => keyOf(`ses_${index}`))])
    view(key)
  expect([directoryKey in record.sessionView, terminals.all]).toEqual([false, ["pty_1"]])
})

test("a scroll position can be read at once, and is stored even if the page is closed immediately", async () => {
  const disk = createDisk()
  const before = await start(createTestPlatform({}, disk))
  const view = before.view(keyOf("a"))
  view.setScroll("review", { x: 0, y: 300 })
  // The new position is readable through the view while the record still has none, so scrolling
  // doesn't change the record each time.
  expect([view.scroll("review"), before.record.sessionView[keyOf("a")]?.scroll]).toEqual([{ x: 0, y: 300 }, {}])
  // `stop` is not called here, so the position has to be stored in response to this event.
  dispatchEvent(new Event("pagehide"))

  const after = await start(createTestPlatform({}, disk))
  expect(after.view(keyOf("a")).scroll("review")).toEqual({ x: 0, y: 300 })
})

test("a file has only one tab, and closing a preview tab resets the preview", async () => {
  const tabs = (await start()).tabs(keyOf("a"))
  // The session's folder is "/论文", so this absolute path and the relative one below name the same
  // file.
  tabs.open("file:///论文/a.md")
  tabs.open("file://a.md")
  tabs.previewTab("file://b.md")
  tabs.move("file://b.md", 0)
  expect([tabs.all(), tabs.active(), tabs.preview()]).toEqual([
    ["file://b.md", "file://a.md"],
    "file://b.md",
    "file://b.md"
  ])
  // The new list lacks "b.md", which ends its preview. "review" is not kept as a tab, and "./a.md"
  // is shortened to "a.md".
  tabs.setAll(["review", "file://./a.md"])
  expect([tabs.all(), tabs.preview()]).toEqual([["file://a.md"], undefined])
})

// A message is still valid at exactly the maximum age and expires one millisecond later.
test.each([
  [PENDING_MESSAGE_TTL_MS, "msg_1"],
  [PENDING_MESSAGE_TTL_MS + 1, undefined]
])("after %i ms, a pending message is read as %s, and only once", async (age, expected) => {
  const { pendingMessage } = await start()
  const advance = stopClock()
  pendingMessage.set(keyOf("a"), "msg_1")
  advance(age)
  expect([pendingMessage.consume(keyOf("a")), pendingMessage.consume(keyOf("a"))]).toEqual([expected, undefined])
})

test("a record of an older version is migrated once", () => {
  // Covers several old forms at once: one switch for all projects, the former default width, a tab
  // that is not text, and damaged session records.
  const migrated = migrateLayout({
    sidebar: { opened: true, workspaces: true },
    fileTree: { opened: false, width: 260 },
    review: { diffStyle: "unified" },
    sessionTabs: { [`${slug}/a`]: { all: ["file:///论文/a.md", 7, "file://a.md"], active: 7 }, [keyOf("b")]: {} },
    sessionView: { [keyOf("b")]: 7 }
  })
  expect(migrated).toEqual({
    sidebar: { opened: true, workspaces: {}, workspacesDefault: true },
    fileTree: { opened: true, width: DEFAULT_FILE_TREE_WIDTH, tab: "changes" },
    review: { diffStyle: "unified", panelOpened: false },
    sessionTabs: { [keyOf("a")]: { all: ["file://a.md"] }, [keyOf("b")]: { all: [] } },
    sessionView: {}
  })
  // `toBe` requires the same object, not just an equal one, which shows that a migrated record is
  // recognized as unchanged.
  expect(migrateLayout(migrated)).toBe(migrated)
})
