/*
 * Checks web pages that are shown in views of their own inside the window, against a small local
 * site whose answer depends on the path. `show` creates a view in the main process, loads an
 * address and returns the id of its page. A test then uses that id with `webContents.fromId` to
 * act from the main process, or `app.pageAt` to act inside the page. Events noticed in the main
 * process are pushed to `heard`, which the tests read back through `app.heard`.
 */
import { readFile } from "node:fs/promises"
import { join } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { afterAll, expect, test } from "vitest"
import { openFixture, startSite } from "#test/app/host/fixture.ts"

const site = await startSite(({ url, headers }, response) => {
  // Closing the connection without an answer makes the load fail with ERR_EMPTY_RESPONSE, whose
  // number is -324.
  if (url === "/broken") return response.destroy()
  // The redirect gives a download two addresses, /link and /paper, which the download test expects
  // in its chain.
  if (url === "/link") return response.writeHead(302, { location: "/paper" }).end()
  if (url === "/paper")
    return response.setHeader("content-disposition", "attachment; filename*=UTF-8''%E8%AE%BA%E6%96%87.pdf").end("%PDF")
  // The header forbids showing the page in a frame of another page, so these tests would fail with
  // views built from plain frames.
  response.writeHead(url === "/missing" ? 404 : 200, { "content-type": "text/html", "x-frame-options": "DENY" })
  // The page repeats its path in the title and the cookies it was requested with in the paragraph,
  // so a test can read both from the document. The white background matters to the test of
  // inserted styles.
  response.end(
    `<title>Page ${url}</title><style>p { background: white }</style><p>${headers.cookie ?? "none"}</p><a href="/link">paper</a><button onclick="window.open('/popup')">open</button>`
  )
})
const app = await openFixture()
afterAll(async () => {
  site[Symbol.dispose]()
  await app.close()
})

/** Shows an address in a new view, and returns the id of its page. */
const show = (path: string, partition = "persist:view") =>
  app.main(
    async ({ WebContentsView, window }, { url, partition }) => {
      const view = new WebContentsView({ webPreferences: { partition } })
      // The size is relied on further down: the full screen test expects 400 by 300, and the
      // screenshot test a picture of the same proportions.
      view.setBounds({ x: 100, y: 100, width: 400, height: 300 })
      // The new view becomes the last child, which is how `removeView` finds it later.
      window.contentView.addChildView(view)
      // The id is returned after the load has finished, so callers can use the page at once.
      await view.webContents.loadURL(url)
      return view.webContents.id
    },
    { url: site.url + path, partition }
  )

test("partitions have separate cookies, and report changes of them", async () => {
  await app.main(async ({ session, heard }, url) => {
    const { cookies } = session.fromPartition("persist:one")
    await cookies.set({ url, name: "a", value: "1" })
    // The listener is added after the first cookie was set, so a=1 does not appear among the
    // reports.
    cookies.on("changed", (_event, { name, value }, cause) => heard.push(`${name}=${value} ${cause}`))
  }, site.url)
  await show("/one", "persist:one")
  await show("/two", "persist:two")
  expect(await (await app.pageAt(/\/one/)).locator("p").textContent()).toBe("a=1")
  expect(await (await app.pageAt(/\/two/)).locator("p").textContent()).toBe("none")
  await (await app.pageAt(/\/one/)).evaluate(`document.cookie = "b=2"`)
  // Waiting here separates the two writes, so the list below has one possible order.
  await expect.poll(app.heard).toEqual(["b=2 inserted"])
  await (await app.pageAt(/\/one/)).evaluate(`document.cookie = "b=3"`)
  // Replacing a value is reported twice: the old cookie goes with the cause "overwrite", then the
  // new one is inserted.
  await expect.poll(app.heard).toEqual(["b=2 inserted", "b=2 overwrite", "b=3 inserted"])
})

test("a view keeps its zoom through its navigations", async () => {
  await app.main(
    async ({ webContents }, { id, url }) => {
      const page = webContents.fromId(id)!
      page.setZoomFactor(1.5)
      await page.loadURL(`${url}/larger`)
    },
    { id: await show("/small"), url: site.url }
  )
  // The ratio is read in the page after a second navigation. A zoom that was lost on the way would
  // leave it at 1.
  await expect.poll(async () => (await app.pageAt(/larger/)).evaluate("devicePixelRatio")).toBe(1.5)
})

test("a view reports its navigations: status, failure with its error page, history", async () => {
  const told = await app.main(
    async ({ webContents }, { id, url }) => {
      const page = webContents.fromId(id)!
      // The list begins with the state after the first load: its title, and no page to go back to.
      const told: unknown[] = [page.getTitle(), page.navigationHistory.canGoBack()]
      page.on("did-navigate", (_event, _url, status) => told.push(status, page.navigationHistory.canGoBack()))
      page.on("did-fail-load", (_event, code) => told.push(code))
      await page.loadURL(`${url}/missing`)
      // These listeners are added once /missing has loaded, so they record the events of the
      // failing load alone.
      for (const name of ["dom-ready", "did-finish-load"] as const)
        page.on(name as "dom-ready", () => told.push(name, page.getURL() === `${url}/broken`))
      // The promise rejects after the error page has finished, so the code comes last in the list
      // and `isLoading` is already false.
      await page.loadURL(`${url}/broken`).catch((error) => told.push(error.code, page.isLoading()))
      return told
    },
    { id: await show("/first"), url: site.url }
  )
  // Both events must find the failed address in `getURL`, not an address of the error page.
  const errorPage = ["dom-ready", true, "did-finish-load", true]
  expect(told).toEqual(["Page /first", false, 404, true, -324, ...errorPage, "ERR_EMPTY_RESPONSE", false])
})

test("closing a view removes the keyboard focus only if the view had it, and then no page has it", async () => {
  // The keys add up over the whole test, so each expected string below also contains the letters
  // that arrived earlier.
  await app.page.evaluate(`globalThis.keys = ""; addEventListener("keydown", ({ key }) => (keys += key))`)
  const focus = (id: number) => app.main(({ webContents }, id) => webContents.fromId(id)?.focus(), id)
  const removeView = () =>
    app.main(({ window }) => window.contentView.removeChildView(window.contentView.children.at(-1)!))
  async function type(key: string) {
    // That a letter does not arrive cannot be polled for. The fixed pauses let the focus settle
    // before the key and let the key arrive after it.
    await sleep(300)
    await app.frame.keyboard.type(key)
    await sleep(300)
    return app.page.evaluate("keys")
  }

  await focus(await show("/left"))
  // The point lies outside the view, which begins at 100, 100, so the click moves the focus to the
  // app's page before the view goes.
  await app.page.mouse.click(20, 20)
  await removeView()
  expect(await type("a")).toBe("a")
  await focus(await show("/used"))
  await removeView()
  // This view still had the focus when it was removed, so the letter b reaches no page and the
  // string stays as it was.
  expect(await type("b")).toBe("a")
  await app.main(({ window }) => window.webContents.focus())
  expect(await type("c")).toBe("ac")
})

test("a page in full screen enlarges its window, but not its view", async () => {
  await app.main(
    ({ webContents, heard }, id) => {
      const page = webContents.fromId(id)!
      page.on("enter-html-full-screen", () => heard.push("entered"))
      page.on("leave-html-full-screen", () => heard.push("left"))
    },
    await show("/film")
  )
  const film = await app.pageAt(/film/)
  const isFullScreen = () => app.main(({ window }) => window.isFullScreen())
  // A page may enter full screen only in response to the user, hence a handler and a real click
  // instead of a direct call.
  await film.evaluate("onmousedown = () => document.body.requestFullscreen()")
  await film.locator("p").click()
  await expect.poll(isFullScreen).toBe(true)
  // The window is in full screen by now, but the page still measures the size of its view.
  expect([await film.evaluate("[innerWidth, innerHeight]"), await app.heard()]).toEqual([
    [400, 300],
    expect.arrayContaining(["entered"])
  ])
  await film.evaluate("document.exitFullscreen()")
  await expect.poll(isFullScreen).toBe(false)
  expect(await app.heard()).toContain("left")
})

test("a popup opens in the view that the main process creates for it and keeps its opener, which continues to run", async () => {
  await app.main(
    ({ webContents, WebContentsView, window, heard }, id) =>
      webContents.fromId(id)?.setWindowOpenHandler(() => ({
        action: "allow",
        createWindow(options) {
          // The view is built from the given options and its page is returned, which makes it the
          // page that `window.open` leads to.
          const view = new WebContentsView(options)
          view.webContents.on("destroyed", () => heard.push("popup closed"))
          window.contentView.addChildView(view)
          return view.webContents
        }
      })),
    await show("/opener")
  )
  const opener = await app.pageAt(/\/opener/)
  await opener.getByRole("button").click()
  const popup = await app.pageAt(/\/popup/)
  expect(await popup.evaluate("opener.location.pathname")).toBe("/opener")
  // The timer lets `evaluate` return before the popup is gone.
  await popup.evaluate("setTimeout(close)")
  await expect.poll(app.heard).toContain("popup closed")
  expect(await opener.title()).toBe("Page /opener")
})

test.for(["page", "program"])("a download by the %s is saved where the main process says", async (by) => {
  // Nothing in this test creates the folder, so saving has to do it.
  const folder = join(app.home, by)
  await app.main(({ session, heard }, folder) => {
    // With `once`, the second run does not meet the listener of the first, which would save into
    // the wrong folder.
    session.fromPartition("persist:view").once("will-download", (_event, item) => {
      item.setSavePath(`${folder}/${item.getFilename()}`)
      const way = item.getURLChain().map((url) => new URL(url).pathname)
      item.on("done", (_event, state) => heard.push(`${folder} ${way} ${state}`))
    })
  }, folder)
  const id = await show(`/${by}`)
  if (by === "page") await (await app.pageAt(/\/page/)).getByRole("link").click()
  else
    await app.main(({ webContents }, { id, url }) => webContents.fromId(id)?.downloadURL(url), {
      id,
      url: `${site.url}/link`
    })
  // The chain is an array inside a template string, so its two paths appear joined by a comma.
  await expect.poll(app.heard).toContain(`${folder} /link,/paper completed`)
  expect(await readFile(join(folder, "论文.pdf"), "utf8")).toBe("%PDF")
})

test("scripts in isolated worlds, inserted styles, screenshots, the debugger and the net log work with a view", async () => {
  const log = join(app.home, "net.log")
  const told = await app.main(
    async ({ webContents, netLog }, { id, log }) => {
      const page = webContents.fromId(id)!
      // Logging surrounds the request and is stopped before the file is read, so the entry is
      // complete by then.
      await netLog.startLogging(log)
      await page.executeJavaScript(`fetch("/asked?key=secret").then((answer) => answer.text())`)
      // The variable lives in world 7. Below it is 1 there, while the page's own scripts see it as
      // undefined.
      await page.executeJavaScriptInIsolatedWorld(7, [{ code: "var mark = 1" }])
      // Without "!important", the page's own styles win.
      await page.insertCSS("p { color: rgb(1, 2, 3); background: rgb(1, 2, 3) }")
      page.debugger.attach()
      const { root } = await page.debugger.sendCommand("DOM.getDocument")
      page.debugger.detach()
      const picture = await page.capturePage()
      await netLog.stopLogging()
      return [
        await page.executeJavaScriptInIsolatedWorld(7, [{ code: "mark" }]),
        await page.executeJavaScript(`typeof mark + getComputedStyle(document.querySelector("p")).color`),
        await page.executeJavaScript(`getComputedStyle(document.querySelector("p")).backgroundColor`),
        root.nodeName,
        picture.resize({ width: 40 }).getSize()
      ]
    },
    { id: await show("/tools"), log }
  )
  // The inserted text colour applies because the page sets none, but its white background wins.
  // The screenshot shrinks from 400 by 300 to 40 by 30.
  expect(told).toEqual([1, "undefinedrgb(1, 2, 3)", "rgb(255, 255, 255)", "#document", { width: 40, height: 30 }])
  // The address is logged without its query, so the key does not get into the file.
  expect(await readFile(log, "utf8")).toContain(`"url":"${site.url}/asked","statusCode":200`)
})
