import type { SavedScreen } from "#renderer/terminal/list/record.ts"

/** Holds the screens of terminals that are out of view. One can take a megabyte, so they are kept in memory only. */
export function createScreens() {
  const screens = new Map<string, SavedScreen>()
  const latestViews = new Map<string, symbol>()

  return {
    /**
     * Registers the newest view of a terminal. Older ones may finish later, but can't overwrite its screen any more.
     */
    registerView(id: string) {
      const view = Symbol()
      latestViews.set(id, view)
      return {
        saved: screens.get(id),
        save: (screen: SavedScreen) => void (latestViews.get(id) === view && screens.set(id, screen))
      }
    },
    removeScreen: (id: string) => void screens.delete(id),
    forget(id: string) {
      screens.delete(id)
      latestViews.delete(id)
    }
  }
}
