import { EventEmitter } from "node:events"

const tickMs = 10_000

/** Detects sleep only after the computer has woken up, when the clock has jumped. */
export const powerMonitor = new EventEmitter().once("newListener", () => {
  let last = Date.now()
  setInterval(() => {
    const hasSlept = Date.now() - last > 3 * tickMs
    last = Date.now()
    if (hasSlept) for (const name of ["suspend", "resume"]) powerMonitor.emit(name)
  }, tickMs).unref()
})
