import { existsSync, readFileSync, writeFileSync } from "node:fs"
import { delimiter, dirname, join } from "node:path"
import { pathToFileURL } from "node:url"
import { expect, test } from "vitest"
import type { DesktopApi } from "#common/bridge/bridge.ts"
import { GLOBAL_STORAGE, storeName } from "#common/page-store/store-name.ts"
import { accountStorage } from "#desktop/shell/storage/account/layout.ts"
import { ask, logOf } from "#test/app/shell/bridge.ts"
import { scratchFolder } from "#test/scratch.ts"
import { share } from "#test/shared.ts"
import { openWindow, startApp } from "#test/window.ts"
import { mainProcess } from "#test/window/process.ts"

declare const api: DesktopApi

test("windows share their stores, and are restored with their drafts after a restart, except closed ones", async () => {
  const home = scratchFolder()
  const add = (id: string) => ({ base: "[]", next: JSON.stringify([{ id }]) })
  const ids: string[] = []
  {
    await using app = await openWindow({ home })
    await ask(app.page, "runDesktopMenuAction", "window.new")
    const second = await app.windowAt(1)
    ids.push(await ask(app.page, "getWindowId"), await ask(second, "getWindowId"))

    await app.page.evaluate(() => {
      api.onStoreChanged(({ key, value }) => key === "list" && Object.assign(globalThis, { heard: value }))
    })
    await ask(app.page, "storeChange", GLOBAL_STORAGE, "list", add("甲"))
    await ask(second, "storeChange", GLOBAL_STORAGE, "list", add("乙"))
    await expect.poll(() => app.page.evaluate("globalThis.heard")).toBe('[{"id":"甲"},{"id":"乙"}]')

    await ask(app.page, "runDesktopMenuAction", "window.new")
    const third = await app.windowAt(2)
    const store = storeName("window", await ask(third, "getWindowId"))
    await ask(third, "storeSet", store, "k", "1")
    await third.evaluate(() => void api.runDesktopMenuAction("window.close"))
    await expect.poll(() => existsSync(join(accountStorage(app.userData, null).preferences, store))).toBe(false)

    await app.page.evaluate(async () => {
      const id = await api.draftBlobPut(new TextEncoder().encode("图").buffer)
      await api.draftSet("last", JSON.stringify({ blob: { id } }))
    })
    await app.page.evaluate(`addEventListener("pagehide", () => api.draftSet("unloading", '"你好"'))`)
    app.signal("SIGTERM")
    await app.ended
  }

  await using app = await openWindow({ home })
  // The windows load in parallel, so their order is known only when both are open.
  const pages = [await app.windowAt(1), await app.windowAt(0)]
  const restored = await Promise.all(pages.map((page) => ask(page, "getWindowId")))
  expect(restored.sort()).toEqual(ids.sort())
  expect(JSON.parse(readFileSync(join(app.userData, "kestrune.settings"), "utf8")).windowIds).toHaveLength(2)
  expect(await ask(app.page, "storeGet", GLOBAL_STORAGE, "list")).toBe('[{"id":"甲"},{"id":"乙"}]')
  expect(await ask(app.page, "isOldLayoutEligible")).toBe(false)
  const attachment = await app.page.evaluate(async () => {
    const { blob } = JSON.parse((await api.draftGet("last")) ?? "")
    return new TextDecoder().decode((await api.draftBlobGet(blob.id)) ?? undefined)
  })
  expect(attachment).toBe("图")
  expect(await ask(app.page, "draftGet", "unloading")).toBe('"你好"')
})

test("a second start passes its link to the first and ends; a truncated store is reported", async () => {
  const home = scratchFolder({ [`user-data/${GLOBAL_STORAGE}`]: '{\n\t"kept": "论文",\n\t"cut": "{\\"li' })
  await using app = await openWindow({ home })
  expect(await ask(app.page, "storeGet", GLOBAL_STORAGE, "kept")).toBe("论文")
  const box = app.frame.getByRole("alertdialog")
  await box.getByText(`${GLOBAL_STORAGE}.damaged-`).waitFor()
  await box.getByRole("button", { name: "关闭" }).click()

  await app.page.evaluate(() => void api.onDeepLink((links) => Object.assign(globalThis, { links })))
  const root = join(import.meta.dirname, "../../..")
  const link = "kestrune://new-session?directory=/a"
  await using second = await startApp({
    home,
    command: [process.execPath, join(root, "scripts/desktop/open.ts"), root, link]
  })
  expect(await second.end(60_000)).toMatchObject({ code: 0 })
  await expect.poll(() => app.page.evaluate("globalThis.links")).toEqual([link])
  expect(logOf(app.userData, "main").match(/spawning sidecar/g)).toHaveLength(1)
})

test("links open outside of the window and never start a program, and only the app's own page has the bridge", async () => {
  const folder = scratchFolder(
    { "xdg-open": '#!/bin/sh\necho "$1" >> "${0%/*}/opened"', "run/a.sh": "", opened: "" },
    0o755
  )
  writeFileSync(join(folder, "论文.pdf"), "%PDF")
  const login = scratchFolder({ sh: "#!/bin/sh\nexit 1" }, 0o755)
  await using app = await openWindow({
    env: { PATH: folder + delimiter + process.env["PATH"], SHELL: join(login, "sh") }
  })
  const opened = () => readFileSync(join(folder, "opened"), "utf8").trim().split("\n").sort()

  await ask(app.page, "openExternal", "ms-msdt:/id")
  await ask(app.page, "openLocalFile", "file://host/share/a.pdf")
  await ask(app.page, "openLocalFile", pathToFileURL(join(folder, "run/a.sh")).href)
  await ask(app.page, "openLocalFile", pathToFileURL(join(folder, "论文.pdf")).href)
  await app.page.evaluate(`void open("https://a.invalid/")`)
  await app.page.evaluate(`void (location.href = "https://b.invalid/")`)
  await expect
    .poll(opened)
    .toEqual([join(folder, "run"), join(folder, "论文.pdf"), "https://a.invalid/", "https://b.invalid/"])
  expect(await ask(app.page, "revealPath", join(folder, "missing"))).toBe(false)

  const status = (path: string) => app.page.evaluate(async (path) => (await fetch(path)).status, path)
  expect([await status("/index.html"), await status("/..%2Fpackage.json")]).toEqual([200, 404])
  await app.page.evaluate(`history.replaceState(null, "", "/sandbox.html")`)
  await expect(ask(app.page, "awaitInitialization")).rejects.toThrow("Invalid desktop sender")
})

/** Lets a signal cause an uncaught exception. */
const throwOnSignal = "--import=data:text/javascript,process.on('SIGUSR2',()=>JSON.parse('!'))"
const nodeOptions = `${process.env["NODE_OPTIONS"] ?? ""} ${throwOnSignal}`
const sharedWindow = share(() => openWindow({ env: { NODE_OPTIONS: nodeOptions } }))

test.runIf(process.platform !== "win32")(
  "an unexpected error of the main process is logged, and the window stays usable",
  async () => {
    const app = await sharedWindow()
    process.kill(mainProcess(app.userData)!, "SIGUSR2")
    await expect.poll(() => logOf(app.userData, "main")).toContain("uncaught exception")
    expect(await ask(app.page, "getZoomFactor")).toBe(1)
  }
)

test("a page can read a file that the user has picked, and save a picture", async () => {
  const app = await sharedWindow()
  const file = join(scratchFolder({ "摘要.md": "论文" }), "摘要.md")
  const read = app.page.evaluate(async () => {
    const { token = "", files = [] } = (await api.openFilePicker({ extensions: ["md"] })) ?? {}
    return Promise.all(
      files.map(async ({ name, path }) => [name, new TextDecoder().decode(await api.readPickedFile(token, path))])
    )
  })
  const place = app.frame.getByRole("textbox", { name: /位置|Location/ })
  await place.fill(file)
  await place.press("Enter")
  expect(await read).toEqual([["摘要.md", "论文"]])

  // The next dialog begins in the same folder.
  const saved = ask(app.page, "saveFilePicker", { defaultPath: "综述.md" })
  await expect.poll(() => place.inputValue()).toBe(dirname(file))
  await app.frame.getByRole("button", { name: /保存|Save/ }).click()
  expect(await saved).toBe(join(dirname(file), "综述.md"))

  await app.page.evaluate(`
    const src = URL.createObjectURL(new Blob(['<svg xmlns="http://www.w3.org/2000/svg"/>'], { type: "image/svg+xml" }))
    const picture = Object.assign(new Image(40, 40), { src, alt: "图表/图一.svg" })
    picture.style.cssText = "position: fixed; inset: 0; z-index: 9999"
    void document.body.append(picture)
  `)
  await app.click(app.page.getByAltText("图表/图一.svg"), { button: "right" })
  await app.frame.getByRole("menuitem", { name: /另存|Save Image/i }).click()
  await app.frame.getByRole("button", { name: /保存|Save/ }).click()
  await expect.poll(() => existsSync(join(app.home, "图一.svg"))).toBe(true)
})

test("the menu key opens the context menu at the text", async () => {
  const { page, frame } = await sharedWindow()
  await page.waitForLoadState()
  await page.evaluate(`
    const field = Object.assign(document.createElement("input"), { value: "论文" })
    field.style.cssText = "position: fixed; left: 100px; top: 200px; z-index: 9999"
    void document.body.append(field)
    field.focus()
  `)
  await page.keyboard.press("ContextMenu")
  const { x, y } = (await frame.getByRole("menu").boundingBox())!
  expect(Math.hypot(x - 100, y - 200)).toBeLessThan(60)
  await frame.keyboard.press("Escape")
})

test("a page can set its window's size, zoom and session route", async () => {
  const app = await sharedWindow()
  const width = () => app.frame.evaluate("outerWidth")
  // When signed out, the page requests the size of the welcome screen by itself.
  await app.waitFor(".qv-welcome-start")
  await ask(app.page, "quorvel.entryStage", "login")
  await expect.poll(width).toBeLessThan(800)
  await ask(app.page, "quorvel.entryStage", "workbench")
  await expect.poll(width).toBe(1280)

  await ask(app.page, "runDesktopMenuAction", "view.zoomOut")
  expect(await ask(app.page, "getZoomFactor")).toBe(0.8)
  await ask(app.page, "setPinchZoomEnabled", false)
  expect(await ask(app.page, "getZoomFactor")).toBe(1)

  await app.page.evaluate(`document.body.insertAdjacentHTML("beforeend", '<a href="#" id="probe">a</a>')`)
  const outline = () => app.page.evaluate(`getComputedStyle(document.getElementById("probe")).outlineStyle`)
  await ask(app.page, "setForceFocus", true)
  await expect.poll(outline).not.toBe("none")
  await ask(app.page, "setForceFocus", false)
  await expect.poll(outline).toBe("none")

  await expect(ask(app.page, "openSessionWindow", "/a/session/msg_1")).rejects.toThrow("Invalid session route")
  await ask(app.page, "openSessionWindow", "/a/session/ses_1")
  expect(await ask(await app.windowAt(1), "getWindowId")).not.toBe(await ask(app.page, "getWindowId"))
  expect(await ask(app.page, "consumeSessionRoute")).toBeUndefined()
})

test("on a small laptop the first window is no higher than the screen", async () => {
  await using app = await openWindow({ switches: ["--screen-info={1366x768}"] })
  await app.waitFor(".qv-welcome-start")
  await ask(app.page, "quorvel.entryStage", "workbench")
  await expect.poll(() => app.frame.evaluate("[outerWidth, outerHeight]")).toEqual([1280, 768])
})

test("a hanging page shows a dialog until it answers again, and a crashed one shows another", async () => {
  const app = await sharedWindow()
  // Once this button is shown, the page has sent its language to the main process.
  await app.page.getByRole("button", { name: "开始使用" }).waitFor()
  await expect(ask(app.page, "setNativeTranslations", { locale: "en", messages: {} })).rejects.toThrow(
    "Invalid native translation bundle"
  )
  const protocol = await app.context.newCDPSession(app.page)
  const box = app.frame.getByRole("alertdialog")
  // The page hangs before it can answer.
  const hang = () => void Promise.allSettled([app.page.evaluate("for (;;);")])
  hang()
  await box.getByText("窗口没有响应").waitFor()
  await protocol.send("Runtime.terminateExecution")
  await box.waitFor({ state: "hidden" })

  hang()
  await box.getByText("窗口没有响应").waitFor()
  void Promise.allSettled([protocol.send("Page.crash")])
  await expect.poll(() => logOf(app.userData, "window")).toContain("renderer process gone")
  // This key press was meant for the message box, and must not press a button of the dialog that has just opened.
  await app.frame.keyboard.press("Enter")

  await box.getByRole("button", { name: "导出日志" }).click()
  await expect.poll(() => logOf(app.userData, "main")).toContain("exporting debug logs")
  await box.getByText("窗口意外停止").waitFor()
  await box.getByText(/日志已保存到 .*\.zip/).waitFor()
  await box.getByRole("button", { name: "退出" }).click()
  expect(await app.ended).toMatchObject({ code: 0 })
})
