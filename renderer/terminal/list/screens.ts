import type { SavedScreen } from "#renderer/terminal/list/record.ts"

/** The screens of the terminals that are out of view. One can be a megabyte, so they stay in memory. */
export function createScreens() {
  const screens = new Map<string, SavedScreen>()
  const latestViews = new Map<string, symbol>()

  return {
    /** A view saves its screen once its output is processed, and by then a newer view may have taken over. */
    claim(id: string) {
      const view = Symbol()
      latestViews.set(id, view)
      return {
        saved: screens.get(id),
        save: (screen: SavedScreen) => void (latestViews.get(id) === view && screens.set(id, screen))
      }
    },
    trim: (id: string) => void screens.delete(id),
    forget(id: string) {
      screens.delete(id)
      latestViews.delete(id)
    }
  }
}
