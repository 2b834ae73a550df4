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
  const works = new Map<BrowserWindow, Promise<unknown>[]>()
  for (const window of windows) {
    const isDue = Date.now() - (savedAt.get(window) ?? 0) >= GRACE_MS
    const saving = isDue ? [...savers].flatMap((save) => save(window) ?? []) : []
    if (saving.length > 0) works.set(window, saving)
  }
  if (works.size === 0) return undefined
  // Marked together: else the first could be due again when the last has ended, and a quit would never come to its end.
  return Promise.allSettled([...works.values()].flat()).then(() => {
    for (const window of works.keys()) savedAt.set(window, Date.now())
  })
}

export function holdWhileSaving(window: BrowserWindow) {
  window.on("close", (event) => {
    const saving = saveTexts([window])
    if (!saving) return
    event.preventDefault()
    void saving.then(() => window.isDestroyed() || window.close())
  })
}
