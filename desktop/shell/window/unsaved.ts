// A window stays open for a moment while text in it is being saved that is not the app's own, such as a web page's.

import type { BrowserWindow } from "electron"

/** Nothing when the window holds no unsaved text. */
type Saver = (window: BrowserWindow) => Promise<unknown> | undefined

const savers = new Set<Saver>()
/** What failed to be saved a moment ago holds its window no second time. */
const savedAt = new WeakMap<BrowserWindow, number>()
const GRACE_MS = 3000

/** The saver sets its own limit of time. */
export const saveBeforeClosing = (saver: Saver) => void savers.add(saver)

/** Nothing when no text is unsaved. Never rejects: what can't be saved must not keep the app from closing. */
export function saveTexts(windows: readonly BrowserWindow[]): Promise<unknown> | undefined {
  const saving = windows.flatMap((window) => {
    if (Date.now() - (savedAt.get(window) ?? 0) < GRACE_MS) return []
    const works = [...savers].flatMap((save) => save(window) ?? [])
    return works.length > 0 ? [Promise.allSettled(works).then(() => savedAt.set(window, Date.now()))] : []
  })
  return saving.length > 0 ? Promise.all(saving) : undefined
}

export function holdWhileSaving(window: BrowserWindow) {
  window.on("close", (event) => {
    const saving = saveTexts([window])
    if (!saving) return
    event.preventDefault()
    void saving.then(() => window.isDestroyed() || window.close())
  })
}
