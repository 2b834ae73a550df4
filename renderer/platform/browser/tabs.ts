// Coordinates writes to storage that several tabs share, from tabs that may be closed at any moment.

/** Writes to local storage reach other tabs only after a moment, even if the tabs share a lock. */
const PROPAGATION_MS = 50

const waiting = new Set<() => void>()
let leaving = false

/** True from "pagehide" on, when only synchronous work is still completed. */
export const isLeaving = () => leaving

window.addEventListener("pageshow", () => (leaving = false))
window.addEventListener("pagehide", leave, { capture: true })

function leave() {
  leaving = true
  for (const run of waiting) run()
}

/** Runs `step` while no other tab runs one with this name, or at once without locks or in a closing page. */
export function withTabLock<T>(name: string, step: () => T) {
  return new Promise<T>((resolve, reject) => {
    function run() {
      if (!waiting.delete(run)) return
      try {
        resolve(step())
      } catch (error) {
        reject(error)
      }
    }
    waiting.add(run)
    if (leaving || !isSecureContext) return run()
    const turn = navigator.locks.request(name, () => {
      run()
      return new Promise((release) => setTimeout(release, PROPAGATION_MS))
    })
    // Browsers that deny storage also deny locks.
    turn.catch(run)
  })
}
