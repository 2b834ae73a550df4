/*
 * Runs the shutdown logic against a small imitation of Electron's app, which records each step as
 * a string. A request calls `quit`, which passes through `beforeQuit` and `willQuit`. The first
 * pass is held back while the services finish, and the shutdown then calls `quit` a second time,
 * which ends in "exit". The order of the recorded steps is what the tests compare.
 */
import { expect, test } from "vitest"
import { createDesktopShutdown, waitForAll } from "#desktop/shell/application/shutdown.ts"

/** An app that emits both events inside `quit`, as Electron does. A window can cancel the quit between them. */
function application(finish: () => Promise<void>, unsaved: string[] = []) {
  const steps: string[] = []
  const app = { steps, isCancelled: false, quit }
  const shutdown = createDesktopShutdown({
    quit,
    // Each text is popped as it is saved, so the next quit finds nothing to save and goes through.
    save: () => (unsaved.length > 0 ? Promise.resolve(steps.push(`save ${unsaved.pop()}`)) : undefined),
    finish: () => (steps.push("finish"), finish()),
    onError: () => steps.push("error"),
    relaunch: (links) => steps.push(["relaunch", ...links].join(" "))
  })
  function quit() {
    const before = new Event("before-quit", { cancelable: true })
    shutdown.beforeQuit(before)
    // A cancelled quit ends here, before `willQuit`, so the services aren't stopped.
    if (app.isCancelled || before.defaultPrevented) return
    const event = new Event("will-quit", { cancelable: true })
    void shutdown.willQuit(event)
    if (!event.defaultPrevented) steps.push("exit")
  }
  return Object.assign(app, { relaunch: shutdown.relaunch, open: () => shutdown.reopenAfterQuit(["论文"]) })
}

// What counts is whether the services are already finishing. Opening the app before the quit
// leaves no trace, while opening it twice afterwards passes on both links. A relaunch requested
// after a quit changes nothing, and a quit after a relaunch doesn't revoke it. A cancelled
// relaunch is forgotten at the next quit. If finishing fails, the error is reported and the app
// still exits.
test.each<[("quit" | "relaunch" | "cancelled relaunch" | "open")[], boolean, string[]]>([
  [["quit", "quit"], true, ["finish", "exit"]],
  [["quit", "open", "open"], true, ["finish", "relaunch 论文 论文", "exit"]],
  [["open", "quit"], true, ["finish", "exit"]],
  [["quit", "relaunch"], true, ["finish", "exit"]],
  [["relaunch", "quit"], true, ["finish", "relaunch", "exit"]],
  [["cancelled relaunch", "quit"], true, ["finish", "exit"]],
  [["relaunch"], false, ["finish", "error", "relaunch", "exit"]]
])(
  "after the requests %j, with the services stopped: %s, the app takes the steps %j",
  async (requests, isWell, steps) => {
    const app = application(() => (isWell ? Promise.resolve() : Promise.reject(new Error("stuck"))))
    for (const request of requests) {
      // Set anew for each request, so that a cancellation affects only that one.
      app.isCancelled = request.startsWith("cancelled")
      app[request === "cancelled relaunch" ? "relaunch" : request]()
    }
    await expect.poll(() => app.steps).toEqual(steps)
  }
)

test("the app also starts again if the user opens it in the last moment", async () => {
  const app = application(() => Promise.resolve())
  app.quit()
  await expect.poll(() => app.steps).toEqual(["finish", "exit"])
  // The exit has already been recorded, so no later step could start the app again.
  // `reopenAfterQuit` has to do it at once.
  app.open()
  expect(app.steps).toEqual(["finish", "exit", "relaunch 论文"])
})

test("unsaved text is saved while the windows still exist, and a relaunch still happens", async () => {
  const app = application(() => Promise.resolve(), ["论文"])
  app.relaunch()
  // Right after the request only the save has begun. The first quit was prevented, and the
  // relaunch is repeated once the save is done.
  expect(app.steps).toEqual(["save 论文"])
  await expect.poll(() => app.steps).toEqual(["save 论文", "finish", "relaunch", "exit"])
})

test("if one service can't be stopped, the others can still finish saving", async () => {
  const saved = Promise.withResolvers<void>()
  const steps: string[] = []
  const ended = waitForAll([Promise.reject(new Error("stuck")), saved.promise.then(() => steps.push("saved"))])
  const failed = ended.catch(({ message }) => steps.push(message))
  // Gives the rejection time to pass through. If `waitForAll` failed at the first error, "stuck"
  // would be recorded before "saved".
  await new Promise((resolve) => setImmediate(resolve))
  saved.resolve()
  await failed
  expect(steps).toEqual(["saved", "stuck"])
})
