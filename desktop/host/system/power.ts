import { EventEmitter } from "node:events"

const tickMs = 10_000

/** Sleep is noticed afterwards, by a clock that has jumped. */
export const powerMonitor = new EventEmitter().once("newListener", () => {
  let last = Date.now()
  setInterval(() => {
    const slept = Date.now() - last > 3 * tickMs
    last = Date.now()
    if (slept) for (const name of ["suspend", "resume"]) powerMonitor.emit(name)
  }, tickMs).unref()
})
