import { readFileSync } from "node:fs"
import { join } from "node:path"
import { expect, test } from "vitest"
import { isAlive } from "#server/runtime/process/tree.ts"
import { ask, callServer } from "#test/app/shell/bridge.ts"
import { openDesk } from "#test/desk.ts"

test("the agent server can run in the background; a new start replaces the one of a killed app, and quitting ends it", async () => {
  await using desk = await openDesk({ env: { SIDECAR_VERSION: "v2" } })
  const pid = () => {
    const record = join(desk.storage().environment.XDG_STATE_HOME, "kestrune/service.json")
    return Number(JSON.parse(readFileSync(record, "utf8")).pid)
  }
  const first = await ask(desk.page, "awaitInitialization")
  expect(await (await callServer(first, "/path")).json()).toMatchObject({ directory: desk.project })
  desk.model.say("参考文献已核对。")
  await desk.send("核对参考文献")
  await desk.page.getByText("参考文献已核对。").waitFor()

  const left = pid()
  desk.app.signal("SIGKILL")
  await desk.app.ended
  expect(isAlive(left)).toBe(true)

  await desk.restart()
  await expect.poll(() => isAlive(left)).toBe(false)
  expect((await ask(desk.page, "awaitInitialization")).password).not.toBe(first.password)
  await desk.page.getByText("参考文献已核对。").waitFor()

  const last = pid()
  await desk.app.close()
  await expect.poll(() => isAlive(last)).toBe(false)
})
