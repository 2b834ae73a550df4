import { readFileSync } from "node:fs"
import { expect, test } from "vitest"
import { ask } from "#test/app/shell/bridge.ts"
import { openRelaunched, openWindow } from "#test/window.ts"
import { mainProcess } from "#test/window/process.ts"

/** Without the channel to the launcher, which only the first start has. Node takes its variables out by itself. */
const environmentOf = (pid: number | undefined) =>
  readFileSync(`/proc/${pid}/environ`, "utf8")
    .split("\0")
    .filter((entry) => !entry.startsWith("NODE_CHANNEL_"))
    .sort()

test.runIf(process.platform === "linux")(
  "a restart begins with the user's own environment, without what the app has put there for its servers",
  async () => {
    await using app = await openWindow()
    // The server's start has changed it by then.
    await ask(app.page, "awaitInitialization")
    const first = environmentOf(mainProcess(app.userData))
    const relaunched = openRelaunched(app)
    await ask(app.page, "relaunch")
    await using _ = await relaunched
    expect(environmentOf(mainProcess(app.userData))).toEqual(first)
  }
)
