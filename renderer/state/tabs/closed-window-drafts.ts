// Closing a window removes its tabs. If other windows are open, its drafts with text move to one of them.

import { type Accessor, createEffect, createMemo, on, onCleanup } from "solid-js"
import { isRecord } from "#common/json.ts"
import { storeName } from "#common/page-store/store-name.ts"
import { snapshot } from "#renderer/kit/state.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import { persisted, updateUnderLock } from "#renderer/platform/storage/persisted.ts"
import { Persist } from "#renderer/platform/storage/target.ts"
import type { createClosedTabs } from "#renderer/state/tabs/closed.ts"
import type { createTabList } from "#renderer/state/tabs/window-tab-list.ts"
import { type DraftTab, readTab, tabKey } from "#renderer/state/tabs/window-tab.ts"

/**
 * An entry of the record that all windows share, stored under its draft's id. `windowID` names the
 * window that currently owns the draft.
 */
interface WrittenDraft {
  windowID: string
  tab: DraftTab
  title: string
  /** Whether the draft was only listed, without a tab. */
  closed?: true
}

/** The main process removes the storage of a closed window half a second after the next window was focused. */
const ADOPTION_DELAY_MS = 1500

const TARGET = { ...Persist.shared(Persist.global("tabs.written")), migrate }

/**
 * Each window keeps its own drafts in the shared record. After it gets the focus, it looks for
 * owners whose storage is gone and takes over their entries.
 */
export function moveDraftsOfClosedWindows(
  list: ReturnType<typeof createTabList>,
  closedTabs: ReturnType<typeof createClosedTabs>,
  drafts: Accessor<readonly DraftTab[]>
) {
  const platform = usePlatform()
  const { windowID } = platform
  if (!windowID) return
  const [writtenDrafts, update, ready] = persisted<Record<string, WrittenDraft>>(TARGET, {})

  const ownDrafts = createMemo(
    () =>
      drafts().flatMap((tab): WrittenDraft[] => {
        // A draft without a title is left out, so it is lost with its window.
        const title = list.info[tabKey(tab)]?.title
        const closed = !list.find(tabKey(tab)) && ({ closed: true } as const)
        return title ? [{ windowID, tab: { ...tab }, title, ...closed }] : []
      }),
    [],
    { equals: (a, b) => JSON.stringify(a) === JSON.stringify(b) }
  )
  createEffect(
    on([ownDrafts, list.ready], ([drafts, isRead]) => {
      // Before the tab list is read, the drafts can seem to be empty, and writing them would
      // delete the entries that this window stored earlier.
      if (!isRead) return
      update((record) => {
        // Removing the window's own entries first drops drafts that no longer exist. Entries of
        // other windows stay untouched.
        for (const [id, draft] of Object.entries(record)) if (draft.windowID === windowID) delete record[id]
        for (const draft of drafts) record[draft.tab.draftID] = snapshot(draft)
      })
    })
  )

  const isClosed = async (id: string) => (await platform.storage(storeName("window", id)).getItem("tabs")) === null

  async function adoptDrafts(windowID: string) {
    // The record must be loaded to find the owners, and both lists must be loaded before drafts
    // are added to them.
    await Promise.all([ready.promise, list.ready.promise, closedTabs.ready.promise])
    const closed: string[] = []
    for (const owner of new Set(Object.values(writtenDrafts).map((draft) => draft.windowID)))
      if (owner !== windowID && (await isClosed(owner))) closed.push(owner)
    if (closed.length === 0) return

    // Uses a lock, so that a draft isn't moved to two windows.
    let claimed: WrittenDraft[] = []
    function claimDrafts(record: Record<string, WrittenDraft>) {
      const stranded = Object.values(record).filter((draft) => closed.includes(draft.windowID))
      claimed = stranded.map((draft) => snapshot(draft))
      // Changing the owner is the claim: a second window that gets the lock later no longer finds
      // the draft under the closed window.
      for (const draft of stranded) draft.windowID = windowID
    }
    await updateUnderLock(TARGET, {}, claimDrafts, platform)
    for (const { tab, title, closed } of claimed) {
      // The title comes before the tab, because `ownDrafts` skips a draft that has none.
      list.setInfo(tabKey(tab), { title, directory: tab.directory })
      if (closed) closedTabs.push({ tab, index: list.tabs.length, blank: false })
      else list.insert(tab)
    }
  }

  let timer: ReturnType<typeof setTimeout> | undefined
  const scheduleAdoption = () => {
    // Restarts the wait: with a focus at 0 and at 1000 ms, the only check runs at 2500 ms.
    clearTimeout(timer)
    timer = setTimeout(() => {
      // The focus may have moved on during the delay, and then the window that has it does the
      // work.
      if (document.hasFocus()) adoptDrafts(windowID).catch(logFailure("look for stranded drafts"))
    }, ADOPTION_DELAY_MS)
  }
  // Covers a window that already has the focus when this runs and gets no event for it.
  scheduleAdoption()
  addEventListener("focus", scheduleAdoption)
  onCleanup(() => {
    clearTimeout(timer)
    removeEventListener("focus", scheduleAdoption)
  })
}

/**
 * Drops malformed entries one by one and keeps the rest. Anything that isn't a record becomes an
 * empty one.
 */
function migrate(stored: unknown) {
  return Object.fromEntries(Object.entries(isRecord(stored) ? stored : {}).filter(([, draft]) => isWrittenDraft(draft)))
}

const isWrittenDraft = (draft: unknown) =>
  isRecord(draft) &&
  typeof draft["windowID"] === "string" &&
  typeof draft["title"] === "string" &&
  readTab(draft["tab"], "")?.type === "draft"
