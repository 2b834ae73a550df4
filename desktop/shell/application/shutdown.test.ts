import { expect, test } from "vitest"
import { createDesktopShutdown } from "./shutdown.ts"

/** An app that raises its two notices inside `quit`, as Electron does. A window can cancel between them. */
function application(finish: () => Promise<void>) {
  const steps: string[] = []
  const app = { steps, isCancelled: false, quit }
  const shutdown = createDesktopShutdown({
    quit,
    finish: () => (steps.push("finish"), finish()),
    onError: () => steps.push("error"),
    relaunch: () => steps.push("relaunch")
  })
  function quit() {
    shutdown.beforeQuit()
    if (app.isCancelled) return
    const event = new Event("will-quit", { cancelable: true })
    void shutdown.willQuit(event)
    if (!event.defaultPrevented) steps.push("exit")
  }
  return Object.assign(app, { relaunch: shutdown.relaunch })
}

test.each([
  [["quit", "quit"], true, ["finish", "exit"]],
  [["quit", "relaunch"], true, ["finish", "exit"]],
  [["relaunch", "quit"], true, ["finish", "relaunch", "exit"]],
  [["cancelled relaunch", "quit"], true, ["finish", "exit"]],
  [["relaunch"], false, ["finish", "error", "relaunch", "exit"]]
])("%j, finishing well: %s", async (requests, isWell, steps) => {
  const app = application(() => (isWell ? Promise.resolve() : Promise.reject(new Error("stuck"))))
  for (const request of requests) {
    app.isCancelled = request.startsWith("cancelled")
    app[request === "quit" ? "quit" : "relaunch"]()
  }
  await expect.poll(() => app.steps).toEqual(steps)
})
