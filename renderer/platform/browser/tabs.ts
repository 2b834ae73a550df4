// Coordinates writes to storage that several tabs share, from tabs that may be closed at any moment.

/** Writes to local storage reach other tabs only after a moment, even if the tabs share a lock. */
const PROPAGATION_MS = 50

const waitingSteps = new Set<() => void>()
let pageClosing = false

/** True from "pagehide" on, when only synchronous work is still completed. */
export const isPageClosing = () => pageClosing

window.addEventListener("pageshow", () => (pageClosing = false))
window.addEventListener("pagehide", onPageHide, { capture: true })

function onPageHide() {
  pageClosing = true
  for (const run of waitingSteps) run()
}

/** Runs `step` while no other tab runs one with this name, or at once without locks or in a closing page. */
export function withTabLock<T>(name: string, step: () => T) {
  return new Promise<T>((resolve, reject) => {
    function run() {
      if (!waitingSteps.delete(run)) return
      try {
        resolve(step())
      } catch (error) {
        reject(error)
      }
    }
    waitingSteps.add(run)
    if (pageClosing || !isSecureContext) return run()
    const turn = navigator.locks.request(name, () => {
      run()
      return new Promise((release) => setTimeout(release, PROPAGATION_MS))
    })
    // Browsers that deny storage also deny locks.
    turn.catch(run)
  })
}
