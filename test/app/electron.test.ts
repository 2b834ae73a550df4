// The main steps of a user, on Electron itself if its binary is installed. They use nothing that only desktop/host
// offers, and run on an installed browser too.

import { existsSync } from "node:fs"
import { join } from "node:path"
import { chromium } from "playwright-core"
import { expect, test } from "vitest"
import * as z from "zod/mini"
import { hasDisplay } from "#desktop/host/machine.ts"
import { ask } from "#test/app/shell/bridge.ts"
import { openDesk } from "#test/desk.ts"
import { freePort } from "#test/free-port.ts"
import { connect } from "#test/window/transport.ts"

const isFetched = existsSync(join(import.meta.dirname, "../../node_modules/electron/path.txt"))
const missing = !isFetched ? "Its binary has not been fetched." : !hasDisplay() && "There is no display."
const isWindows = process.platform === "win32"
const isLinux = process.platform === "linux"

const Version = z.object({ webSocketDebuggerUrl: z.string() })

test.for([
  { host: "Electron", missing, env: { DESKTOP_HOST: "electron", DESKTOP_HOST_HEADLESS: "" } },
  { host: "an installed browser", missing: false as const, env: {} }
])(
  "on $host it answers, and keeps the conversation through Ctrl+C and a restart",
  async ({ missing, env }, { skip }) => {
    if (missing) skip(missing)
    const port = await freePort()
    await using desk = await openDesk({ env, switches: [`--remote-debugging-port=${port}`] })
    const isElectron = desk.app.frame === desk.page
    expect(isElectron).toBe("DESKTOP_HOST" in env)

    desk.model.say("行道树使街面降温 2 ℃。")
    await desk.send("行道树有什么用？")
    await desk.page.getByText("行道树使街面降温 2 ℃。").waitFor()
    await desk.editor.click()
    await desk.page.keyboard.insertText("那么屋顶绿化")
    // Windows has no such signal.
    if (!isWindows) {
      desk.app.signal("SIGINT")
      expect(await desk.app.ended).toEqual({ code: 0, signal: null })
    }
    await desk.restart()
    await desk.page.getByText("行道树使街面降温 2 ℃。").waitFor()
    await expect.poll(() => desk.editor.innerText()).toBe("那么屋顶绿化")

    // The page is drawn, and keeps clear of the system's window buttons.
    expect((await desk.app.screenshot()).length).toBeGreaterThan(10_000)
    const room = await desk.page.evaluate<number>(`(() => {
    const bar = document.querySelector('[data-component="titlebar"]')
    return innerWidth - bar.clientWidth + parseFloat(getComputedStyle(bar).paddingLeft)
  })()`)
    expect(room > 70).toBe(isElectron && !isLinux)

    await ask(desk.page, "relaunch")
    await desk.app.ended
    await using again = await attach(port)
    await again.page.getByText("行道树使街面降温 2 ℃。").waitFor()
  }
)

/** Connects to the relaunched app by its fixed port, as the new process has no output that could name one. */
async function attach(port: number) {
  const endpoint = async () => {
    const answer = await fetch(`http://127.0.0.1:${port}/json/version`).catch(() => undefined)
    return answer && Version.parse(await answer.json()).webSocketDebuggerUrl
  }
  await expect.poll(endpoint).toBeDefined()
  const transport = await connect((await endpoint())!)
  const [context] = (await chromium.connectOverCDP(transport, { noDefaults: true, isLocal: true })).contexts()
  const find = () => context!.pages().find((page) => /^(mq:|http:\/\/localhost:6174)/.test(page.url()))
  await expect.poll(find).toBeDefined()
  return {
    page: find()!,
    async [Symbol.asyncDispose]() {
      transport.quit()
      await expect.poll(endpoint).toBeUndefined()
    }
  }
}
