import { readFileSync } from "node:fs"
import { expect, test } from "vitest"
import { ask } from "#test/app/shell/bridge.ts"
import { openRelaunched, openWindow } from "#test/window.ts"
import { mainProcess } from "#test/window/process.ts"

/** The variables for the launcher are left out, because only the first start has one. */
const environmentOf = (pid: number | undefined) =>
  readFileSync(`/proc/${pid}/environ`, "utf8")
    .split("\0")
    .filter((entry) => !/^(NODE_CHANNEL_|QUORVEL_SHOWN_FILE=)/.test(entry))
    .sort()

test.runIf(process.platform === "linux")(
  "a restart gets the user's own environment, without the variables that the app sets for its servers",
  async () => {
    await using app = await openWindow()
    // The start of the server changes the environment, so wait for it.
    await ask(app.page, "awaitInitialization")
    const first = environmentOf(mainProcess(app.userData))
    const relaunched = openRelaunched(app)
    await ask(app.page, "relaunch")
    await using _ = await relaunched
    expect(environmentOf(mainProcess(app.userData))).toEqual(first)
  }
)
