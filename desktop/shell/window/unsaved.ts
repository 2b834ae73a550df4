// Delays the closing of a window while text in it is being saved. This concerns text that isn't the app's own, such as
// that of a web page.

import type { BrowserWindow } from "electron"

/** Returns undefined if the window has no unsaved text. */
type Saver = (window: BrowserWindow) => Promise<unknown> | undefined

const savers = new Set<Saver>()
/** The time of the last attempt to save. A failed attempt must not delay the window a second time. */
const savedAt = new WeakMap<BrowserWindow, number>()
const GRACE_MS = 3000

/** Registers a function that saves text before a window closes. It has to limit its own time. */
export const registerSaver = (saver: Saver) => void savers.add(saver)

/**
 * Returns undefined if no text is unsaved. The promise never rejects, because a failure must not keep the app from
 * closing.
 */
export function saveUnsavedTexts(windows: readonly BrowserWindow[]): Promise<unknown> | undefined {
  const savingByWindow = new Map<BrowserWindow, Promise<unknown>[]>()
  for (const window of windows) {
    const isDue = Date.now() - (savedAt.get(window) ?? 0) >= GRACE_MS
    const saving = isDue ? [...savers].flatMap((save) => save(window) ?? []) : []
    if (saving.length > 0) savingByWindow.set(window, saving)
  }
  if (savingByWindow.size === 0) return undefined
  // All windows get the same time. Otherwise, the first could already be due again when the last has ended, and the
  // quit would never finish.
  return Promise.allSettled([...savingByWindow.values()].flat()).then(() => {
    for (const window of savingByWindow.keys()) savedAt.set(window, Date.now())
  })
}

export function delayCloseWhileSaving(window: BrowserWindow) {
  window.on("close", (event) => {
    if (event.defaultPrevented) return
    const saving = saveUnsavedTexts([window])
    if (!saving) return
    event.preventDefault()
    void saving.then(() => window.isDestroyed() || window.close())
  })
}
