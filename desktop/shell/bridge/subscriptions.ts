import type { BrowserWindow } from "electron"

interface Caller {
  window: BrowserWindow
}

/**
 * Manages one subscription for each window. It ends when the page unsubscribes, when the window closes, or when a
 * reloaded page subscribes again.
 */
export function createWindowSubscriptions(subscribe: (window: BrowserWindow) => () => void) {
  const ends = new WeakMap<BrowserWindow, () => void>()
  const end = ({ window }: Caller) => ends.get(window)?.()

  function start({ window }: Caller) {
    end({ window })
    const stop = subscribe(window)
    const finish = () => {
      stop()
      ends.delete(window)
      window.removeListener("closed", finish)
    }
    ends.set(window, finish)
    window.once("closed", finish)
  }
  return { start, end }
}
