import type { BrowserWindow } from "electron"

interface Caller {
  window: BrowserWindow
}

/** One for each window, until its page ends it or the window closes. A page that is loaded again replaces the earlier one. */
export function windowSubscriptions(subscribe: (window: BrowserWindow) => () => void) {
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
