import { execFileSync } from "node:child_process"
import { existsSync, lstatSync } from "node:fs"
import { writeFile } from "node:fs/promises"
import { join } from "node:path"
import { afterAll, expect, test } from "vitest"
import { findBrowser } from "#desktop/host/machine.ts"
import { fixtureFolder, openFixture, startSite } from "#test/app/host/fixture.ts"
import { withoutExit } from "#test/no-exit.ts"
import { scratchFolder } from "#test/scratch.ts"
import { share } from "#test/shared.ts"
import { type AppWindow, startApp } from "#test/window.ts"

const asked: (string | undefined)[] = []
const proxy = await startSite((request, response) => asked.push(request.url) && response.end())
proxy.server.on("connect", (request, socket) => asked.push(request.url) && socket.destroy())
afterAll(() => proxy[Symbol.dispose]())
const command = [process.execPath, "scripts/desktop/open.ts", fixtureFolder, `--proxy-server=${proxy.url}`]
const sharedFixture = share(async () => ({ ...(await openFixture({ command })), opened: performance.now() }))

const processesOf = (folder: string) =>
  execFileSync("ps", ["-eww", "-o", "args"], { encoding: "utf8" })
    .split("\n")
    .filter((line) => line.includes(folder))
const lines = (output: string) => output.split("\n").filter((line) => /^[a-z-]+$/.test(line))

test("the installed Chromium still allows isolated apps in developer mode, which every window needs", async () => {
  const app = await sharedFixture()
  expect(await app.frame.locator("controlledframe").count()).toBe(1)
  expect(await app.main(({ window }) => window.webContents.getURL())).toBe("mq://renderer/index.html")
})

test("if the browser refuses the developer mode, the error says so", async () => {
  const command = [
    process.execPath,
    "scripts/desktop/open.ts",
    fixtureFolder,
    "--disable-features=IsolatedWebAppDevMode"
  ]
  await using app = await startApp({ command })
  expect((await app.ended).code).toBe(1)
  expect(app.output()).toContain("does not allow isolated apps in developer mode")
})

/** Starts the app through a shell that forwards no signals, as npm does. */
const throughShell = ["sh", "-c", '"$@"; :', "sh", process.execPath, "scripts/desktop/open.ts", fixtureFolder]
const killFirstProcess = ({ pid }: AppWindow) => pid && process.kill(pid, "SIGKILL")

test.for<[string, (app: AppWindow) => unknown, string[]?]>([
  ["Ctrl+C", (app) => app.signal("SIGINT")],
  ["the debugging port", (app) => app.close()],
  ["a kill of its launcher", killFirstProcess],
  ["a kill of whatever ran its launcher", killFirstProcess, throughShell]
])("quitting by %s gives the page its last word and leaves no process", async ([, quit, command]) => {
  await using app = await openFixture({ env: withoutExit, ...(command && { command }) })
  await quit(app)
  await expect.poll(() => processesOf(app.userData)).toEqual([])
  await expect
    .poll(() => [...new Set(lines(app.output()))])
    .toEqual(["before-quit", "pagehide", "closed", "will-quit", "quit"])
  if (quit !== killFirstProcess) expect((await app.ended).code).toBe(0)
})

test("a Chinese folder opens under any locale; a second start notifies the first; after a kill, the next start is the first again", async () => {
  // The path is longer than the address of a socket can be.
  const userData = join(scratchFolder(), "毕业论文".repeat(10))
  // A locale that is not installed. Many computers that are set to Chinese lack their locale too.
  await using first = await openFixture({ userData, env: { LC_ALL: "zh_ZZ.UTF-8" } })
  await using second = await startApp({ app: fixtureFolder, userData })
  expect((await second.ended).code).toBe(0)
  await expect.poll(first.output).toContain("second-instance 论文")

  first.signal("SIGKILL")
  await expect.poll(() => processesOf(userData)).toEqual([])
  await using third = await openFixture({ userData })
  expect(await third.main(({ app }) => app.hasSingleInstanceLock())).toBe(true)
})

test("an app that is killed while its browser starts can be opened again", async () => {
  const userData = scratchFolder()
  {
    await using app = await startApp({ app: fixtureFolder, userData })
    const hasStarted = () => lstatSync(join(userData, "Browser", "SingletonLock"), { throwIfNoEntry: false })
    await app.until("the browser's lock", 60_000, hasStarted)
    app.signal("SIGKILL")
  }
  await using again = await openFixture({ userData })
  expect(await again.main(({ window }) => window.webContents.getURL())).toBe("mq://renderer/index.html")
})

test("a browser that crashes when it starts is started again", async () => {
  const browser = join(scratchFolder(), "browser")
  await writeFile(
    browser,
    `#!/bin/sh
    mkdir '${browser}-crashed' 2>/dev/null && kill -SEGV $$
    exec '${findBrowser()}' "$@"`,
    { mode: 0o755 }
  )
  await using app = await openFixture({ env: { DESKTOP_HOST_BROWSER: browser } })
  expect(existsSync(`${browser}-crashed`)).toBe(true)
  expect(await app.main(({ window }) => window.webContents.getURL())).toBe("mq://renderer/index.html")
})

test("a window stays hidden until its page was painted", async () => {
  // Makes the app believe that its headless browser has a display.
  const browser = join(scratchFolder(), "browser")
  await writeFile(browser, `#!/bin/sh\nexec '${findBrowser()}' --headless=new "$@"`, { mode: 0o755 })
  const env = { DESKTOP_HOST_BROWSER: browser, DESKTOP_HOST_HEADLESS: "", DISPLAY: ":0", WAYLAND_DISPLAY: "" }
  await using app = await openFixture({ env })
  await app.main(({ BrowserWindow }) => {
    void new BrowserWindow({ x: 30, y: 40, width: 700, height: 500 }).loadURL("data:text/html,")
  })
  const frame = await app.pageAt(/^isolated-app:/, 1)
  const protocol = await app.context.newCDPSession(frame)
  const bounds = async () => (await protocol.send("Browser.getWindowForTarget")).bounds
  expect(await bounds()).toMatchObject({ windowState: "minimized" })
  await (await app.pageAt(/^data:/)).evaluate(`document.body.append("论文")`)
  await expect.poll(bounds).toEqual({ windowState: "normal", left: 30, top: 40, width: 700, height: 500 })
})

test("the pages of a minimized window are hidden unless throttling is off, and afterwards its own page has the focus", async () => {
  await using app = await openFixture({ hasRealFocus: true })
  const state = () => app.evaluate<boolean[]>("[document.hidden, document.hasFocus()]")
  const setThrottling = (allowed: boolean) =>
    app.main(({ window }, allowed) => window.webContents.setBackgroundThrottling(allowed), allowed)
  await app.main(async ({ window, WebContentsView }) => {
    const view = new WebContentsView()
    window.contentView.addChildView(view)
    view.setBounds({ x: 0, y: 0, width: 300, height: 300 })
    await view.webContents.loadURL("data:text/html,")
    view.webContents.focus()
  })
  await expect.poll(state).toEqual([false, false])

  await app.main(({ window }) => window.minimize())
  await expect.poll(state).toEqual([true, false])
  await setThrottling(false)
  await expect.poll(state).toEqual([false, false])
  // This is only called when the page is drawn.
  await app.evaluate("new Promise((resolve) => new ResizeObserver(resolve).observe(document.body))")
  expect(await app.main(({ window }) => window.isFocused())).toBe(false)
  await setThrottling(true)
  await expect.poll(state).toEqual([true, false])
  await app.main(({ window }) => window.restore())
  await expect.poll(state).toEqual([false, true])
})

test("a utility process gets V8's options and early messages, survives an unhandled rejection, and can be ended even when it hangs", async () => {
  const app = await sharedFixture()
  const file = join(app.home, "utility.mjs")
  const script = `await new Promise((done) => setTimeout(done, 100)); Promise.reject(new Error("only a warning"))
    process.on("SIGTERM", () => {})
    process.parentPort.on("message", ({ data }) => { process.parentPort.postMessage([data, process.type, typeof gc, Error.stackTraceLimit]); setTimeout(() => { for (;;); }, 50) })`
  await writeFile(file, script)
  const told = await app.main(async ({ utilityProcess }, file) => {
    const execArgv = ["--stack-trace-limit=3", "--js-flags=--expose-gc --no-opt"]
    const child = utilityProcess.fork(file, [], { execArgv })
    child.postMessage("你好")
    const message = await new Promise((done) => child.once("message", done))
    child.kill()
    return [message, await new Promise((done) => child.once("exit", done))]
  }, file)
  expect(told).toEqual([["你好", "utility", "function", 10], 137])
})

test("a hanging page is reported with its stack; a crashed one is reported and can be reloaded", async () => {
  await using app = await openFixture()
  const protocol = await app.context.newCDPSession(app.page)
  await app.main(({ window }) => {
    const page = window.webContents
    window.on("unresponsive", async () => {
      console.log(await page.mainFrame.collectJavaScriptCallStack())
    })
    page.on("render-process-gone", () => {
      page.once("did-finish-load", () => void page.executeJavaScript(`fixture.print("back")`))
      page.reload()
    })
    void page.executeJavaScript("setTimeout(function spin() { for (;;); }, 500)")
  })
  await expect.poll(app.output).toContain("at spin")
  // The page crashes before it can answer.
  void Promise.allSettled([protocol.send("Page.crash")])
  await expect.poll(app.output).toContain("back")
})

test("a window keeps its bounds, and closes only if neither the main process nor the page prevents it", async () => {
  await using app = await openFixture()
  await app.main(({ window, heard }) => {
    window.on("maximize", () => heard.push(window.getNormalBounds()))
    window.setBounds({ x: 30, y: 40, width: 100, height: 600 })
    window.maximize()
  })
  await expect.poll(app.heard).toEqual([{ x: 30, y: 40, width: 400, height: 600 }])

  await app.main(({ openWindow }) => openWindow())
  await (await app.windowAt(1)).evaluate(`addEventListener("beforeunload", (event) => event.preventDefault())`)
  await app.main(({ BrowserWindow, heard }) => {
    const other = BrowserWindow.getAllWindows()[1]
    other?.webContents.once("will-prevent-unload", () => heard.push("objected"))
    other?.close()
  })
  await expect.poll(app.heard).toContain("objected")
  expect(app.output()).not.toContain("closed")
  await app.main(({ BrowserWindow }) => {
    const other = BrowserWindow.getAllWindows()[1]
    other?.webContents.on("will-prevent-unload", (event) => event.preventDefault())
    other?.close()
  })
  await expect.poll(() => app.main(({ BrowserWindow }) => BrowserWindow.getAllWindows().length)).toBe(1)

  // Closes the window as its own button does.
  app.frame.on("dialog", () => "left to the main process")
  const closeByHand = () => app.frame.close({ runBeforeUnload: true })
  await app.main(({ window, heard }) => {
    window.once("close", (event) => {
      event.preventDefault()
      heard.push("held")
    })
  })
  await closeByHand()
  await expect.poll(app.heard).toContain("held")
  expect(app.frame.isClosed()).toBe(false)
  await closeByHand()
  await expect.poll(() => app.frame.isClosed()).toBe(true)
})

test("the browser makes no requests of its own", async () => {
  const app = await sharedFixture()
  await app.page.getByLabel("Draft").fill("Teh draft")
  // The browser's services start within its first seconds, most of which the earlier tests have taken.
  await app.page.waitForTimeout(Math.max(0, app.opened + 5000 - performance.now()))
  await app.evaluate(`fetch("http://example.org/own", { mode: "no-cors" })`)
  expect(asked).toEqual(["http://example.org/own"])
})

test("windows that open at once each get their own page, and a relaunch starts the app again", async () => {
  const app = await sharedFixture()
  const widths = await app.main(async ({ BrowserWindow }) => {
    const windows = [500, 600, 700].map((width) => new BrowserWindow({ width }))
    await Promise.all(windows.map((window) => window.loadURL("data:text/html,page")))
    return Promise.all(windows.map((window) => window.webContents.executeJavaScript("Math.round(innerWidth / 100)")))
  })
  expect(widths).toEqual([5, 6, 7])

  await app.main(({ app }) => {
    app.relaunch({ args: [...process.argv.slice(1), "--quit-when-loaded"] })
    app.quit()
  })
  await expect.poll(app.output).toMatch(/^quit$[^]*^pagehide$[^]*^quit$/m)
  await expect.poll(() => processesOf(app.userData)).toEqual([])
})
