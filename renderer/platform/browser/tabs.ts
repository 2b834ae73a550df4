// Writing to storage that several tabs share, from a tab that may be closed at any moment.

/** A tab sees what another one wrote to local storage only after a moment, whatever lock they share. */
const PROPAGATION_MS = 50

const waiting = new Set<() => void>()
let leaving = false

/** From "pagehide" on, only what is done at once gets done. */
export const isLeaving = () => leaving

window.addEventListener("pageshow", () => (leaving = false))
window.addEventListener("pagehide", leave, { capture: true })

function leave() {
  leaving = true
  for (const run of waiting) run()
}

/** Runs `step` while no other tab runs one of that name; at once where there are no locks or no time. */
export function inTurn<T>(name: string, step: () => T) {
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
    // Where storage is forbidden, so are locks.
    turn.catch(run)
  })
}
