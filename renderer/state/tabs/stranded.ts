// A window that is closed while others stay open loses its tabs. Its drafts with text move to one of the others.

import { createEffect, createMemo, on, onCleanup } from "solid-js"
import { isRecord } from "#common/json.ts"
import { storeName } from "#common/store-name.ts"
import { snapshot } from "#renderer/kit/state.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import { persisted } from "#renderer/platform/storage/persisted.ts"
import { Persist } from "#renderer/platform/storage/target.ts"
import type { createTabList } from "./list.ts"
import { type DraftTab, readTab, tabKey } from "./tab.ts"

interface WrittenDraft {
  windowID: string
  tab: DraftTab
  title: string
}

/** The main process removes a closed window's store half a second after the next one has got the focus. */
const LOOK_AFTER_MS = 1500

export function adoptStrandedDrafts(list: ReturnType<typeof createTabList>) {
  const platform = usePlatform()
  const { windowID } = platform
  if (!windowID) return
  const [written, update, ready] = persisted<Record<string, WrittenDraft>>(
    { ...Persist.shared(Persist.global("tabs.written")), migrate },
    {}
  )

  const own = createMemo(
    () =>
      list.tabs.flatMap((tab): WrittenDraft[] => {
        const title = list.info[tabKey(tab)]?.title
        return tab.type === "draft" && title ? [{ windowID, tab: { ...tab }, title }] : []
      }),
    [],
    { equals: (a, b) => JSON.stringify(a) === JSON.stringify(b) }
  )
  createEffect(
    on([own, list.ready], ([drafts, isRead]) => {
      if (!isRead) return
      update((record) => {
        for (const [id, draft] of Object.entries(record)) if (draft.windowID === windowID) delete record[id]
        for (const draft of drafts) record[draft.tab.draftID] = snapshot(draft)
      })
    })
  )

  async function adopt() {
    await Promise.all([ready.promise, list.ready.promise])
    for (const { windowID: owner, tab, title } of Object.values(snapshot(written))) {
      if (owner === windowID || (await platform.storage(storeName("window", owner)).getItem("tabs")) !== null) continue
      list.insert(tab)
      list.describe(tabKey(tab), { title, directory: tab.directory })
    }
  }

  let timer: ReturnType<typeof setTimeout> | undefined
  function lookSoon() {
    clearTimeout(timer)
    // Only the window with the focus looks, so that no draft ends up in two.
    timer = setTimeout(() => {
      if (document.hasFocus()) adopt().catch((error) => console.warn("Could not look for stranded drafts", error))
    }, LOOK_AFTER_MS)
  }
  lookSoon()
  addEventListener("focus", lookSoon)
  onCleanup(() => {
    clearTimeout(timer)
    removeEventListener("focus", lookSoon)
  })
}

const migrate = (stored: unknown) =>
  Object.fromEntries(Object.entries(isRecord(stored) ? stored : {}).filter(([, draft]) => isWrittenDraft(draft)))

const isWrittenDraft = (draft: unknown) =>
  isRecord(draft) &&
  typeof draft["windowID"] === "string" &&
  typeof draft["title"] === "string" &&
  readTab(draft["tab"], "")?.type === "draft"
