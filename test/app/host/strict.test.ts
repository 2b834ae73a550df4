// The host must refuse and delay the same things as Electron. Otherwise the app's tests would pass on the host, and its
// users meet the error on Electron.

import { expect, test } from "vitest"
import { openFixture, startSite } from "#test/app/host/fixture.ts"
import { share } from "#test/shared.ts"

const sharedFixture = share(() => openFixture())

test("modules can't be used before the app is ready, nor windows and pages after they were closed", async () => {
  const { main } = await sharedFixture()
  expect(await main(({ refused }) => refused)).toEqual([
    "BrowserWindow",
    "WebContentsView",
    "dialog",
    "protocol",
    "screen",
    "session"
  ])
  const afterwards = await main(async ({ BrowserWindow, WebContentsView }) => {
    const window = new BrowserWindow({ show: false })
    const page = window.webContents
    const view = new WebContentsView()
    window.contentView.addChildView(view)
    const told: unknown[] = []
    window.once("closed", () => told.push("closed"))
    page.once("destroyed", () => told.push("destroyed"))
    window.destroy()
    // The page of a view stays until the program closes it.
    await new Promise((resolve) => setTimeout(resolve, 100))
    told.push(view.webContents.isDestroyed())
    view.webContents.close()
    const uses = [() => window.getBounds(), () => window.webContents, () => page.getURL()]
    for (const use of uses) {
      try {
        told.push(use())
      } catch (error) {
        told.push(String(error))
      }
    }
    return new Promise((resolve) => {
      setTimeout(
        () => resolve([...told, window.isDestroyed(), page.isDestroyed(), view.webContents === undefined]),
        100
      )
    })
  })
  const refusal = "Error: Object has been destroyed"
  expect(afterwards).toEqual(["destroyed", "closed", false, ...Array(3).fill(refusal), true, true, true])
})

test("`executeJavaScript` of a page waits until it has loaded, that of a frame doesn't", async () => {
  const { main, heard } = await sharedFixture()
  const never = Promise.withResolvers<void>()
  using site = await startSite(async ({ url }, response) => {
    if (url === "/counter.js") await never.promise
    response.end(
      url === "/" ? "<!doctype html><meta charset=utf-8><title>论文</title><script async src=/counter.js></script>" : ""
    )
  })
  await main(async ({ window, WebContentsView, heard }, url) => {
    const view = new WebContentsView()
    window.contentView.addChildView(view)
    const page = view.webContents
    void page.loadURL(url)
    while ((await page.mainFrame.executeJavaScript("document.title")) !== "论文")
      await new Promise((resolve) => setTimeout(resolve, 20))
    void page.executeJavaScript("'loaded'").then((text) => heard.push(text))
    void page.executeJavaScriptInIsolatedWorld(7, [{ code: "'loaded'" }]).then((text) => heard.push(text))
  }, site.url)
  await new Promise((resolve) => setTimeout(resolve, 500))
  expect(await heard()).toEqual([])
  never.resolve()
  await expect.poll(heard).toEqual(["loaded", "loaded"])
})

test("`net.fetch` refuses to leave redirects to the program, and only its signal ends a request", async () => {
  const { main } = await sharedFixture()
  const ended: unknown[] = []
  using site = await startSite(({ url }, response) => {
    if (url === "/moved") return response.writeHead(302, { location: "/endless" }).end()
    response.on("close", () => ended.push(url)).write("论文")
  })
  const answers = await main(async ({ net }, url) => {
    const refusal = await net.fetch(`${url}/moved`, { redirect: "manual" }).catch(String)
    const cancelled = await net.fetch(`${url}/cancelled`)
    await cancelled.body?.cancel()
    const controller = new AbortController()
    const aborted = await net.fetch(`${url}/aborted`, { signal: controller.signal })
    controller.abort()
    return [refusal, aborted.url, await aborted.text().catch(({ name }) => name)]
  }, site.url)
  expect(answers).toEqual(["Error: Redirect was cancelled", "", "AbortError"])
  await expect.poll(() => ended).toEqual(["/aborted"])
})

test("a page ignores its zoom and answers no debugger before its first document, and a replaced document answers no script", async () => {
  const { main } = await sharedFixture()
  using site = await startSite((_request, response) => response.setHeader("content-type", "text/html").end("<p>"))
  const told = await main(async ({ window, WebContentsView }, url) => {
    const view = new WebContentsView()
    window.contentView.addChildView(view)
    const page = view.webContents
    const told: unknown[] = []
    const pause = () => new Promise((resolve) => setTimeout(resolve, 300))
    const tell = (name: string, answer: Promise<unknown>) => answer.finally(() => told.push(name)).catch(() => {})
    page.setZoomFactor(1.5)
    page.debugger.attach()
    void tell("debugger", page.debugger.sendCommand("Network.enable"))
    await pause()
    told.push(page.getZoomFactor())
    await page.loadURL(url)
    void tell("script", page.mainFrame.executeJavaScript("new Promise(() => {})"))
    await pause()
    await page.loadURL(`${url}/next`)
    await pause()
    return told
  }, site.url)
  expect(told).toEqual([1, "debugger"])
})

test("a frame inside a loaded page causes loading events, but the main frame isn't loading", async () => {
  const { main } = await sharedFixture()
  using site = await startSite((_request, response) => response.setHeader("content-type", "text/html").end("<p>"))
  const told = await main(async ({ window, WebContentsView }, url) => {
    const view = new WebContentsView()
    window.contentView.addChildView(view)
    const page = view.webContents
    await page.loadURL(url)
    const told: unknown[] = []
    page.on("did-start-loading", () => told.push("start", page.isLoadingMainFrame()))
    const stopped = new Promise((resolve) => page.once("did-stop-loading", () => resolve(true)))
    const frame = `Object.assign(document.createElement("iframe"), { src: "/frame" })`
    await page.mainFrame.executeJavaScript(`void document.body.append(${frame})`)
    await stopped
    return told
  }, site.url)
  expect(told).toEqual(["start", false])
})

test("the user agent names Electron until the app removes it", async () => {
  const { main, page } = await sharedFixture()
  const userAgent = await page.evaluate<string>("navigator.userAgent")
  expect(userAgent).toMatch(/^Mozilla\S+ \(.*\) .* fixture\/1\.0\.0 Chrome\/[1-9]\d+\S+ Electron\/\d+\.\S+ Safari\S+$/)
  expect(await main(({ app }) => app.userAgentFallback)).toBe(userAgent)
})

test("an uncaught exception ends an app that doesn't listen for it", async () => {
  await using app = await openFixture()
  await app.main(() => {
    process.once("uncaughtException", () => console.log("heard"))
    for (const delay of [0, 500]) setTimeout(() => JSON.parse("论文"), delay)
  })
  await expect.poll(app.output).toContain("heard")
  expect((await app.ended).code).toBe(1)
})

test.runIf(process.platform !== "win32")("a second signal ends an app at once that prevents quitting", async () => {
  await using app = await openFixture()
  const pid = await app.main(({ app }) => {
    app.on("before-quit", (event) => event.preventDefault())
    return process.pid
  })
  process.kill(pid, "SIGTERM")
  await expect.poll(app.output).toContain("before-quit")
  expect(process.kill(pid, 0)).toBe(true)
  process.kill(pid, "SIGTERM")
  expect((await app.ended).code).not.toBe(0)
})
