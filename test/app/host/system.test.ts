/*
 * Exercises what a desktop window draws or asks for itself: keyboard focus, message boxes, file
 * dialogs, menus and the clipboard. A call that opens something starts in the main process through
 * `app.main`, its buttons and lists are then operated as ordinary elements in `app.frame`, and the
 * result is read from the promise of the call. That promise is kept aside and awaited last, since
 * it stays pending until the dialog is answered. The tests share one application and one folder of
 * sample files, except the Tab test, which opens its own.
 */
import { mkdir, writeFile } from "node:fs/promises"
import { join } from "node:path"
import type { Page } from "playwright-core"
import { afterAll, expect, test } from "vitest"
import { openFixture } from "#test/app/host/fixture.ts"

const app = await openFixture()
afterAll(app.close)

const button = (name: string) => app.frame.getByRole("button", { name, exact: true })
const papers = join(app.home, "论文")
await mkdir(join(papers, "图表"), { recursive: true })
// The names are chosen for the open dialog: sorted by character, 第10章 would come before 第2章, and
// the picture must be dropped by the filter for tex.
for (const name of ["第10章.tex", "第2章.tex", "封面.png"]) await writeFile(join(papers, name), "")

test("a window has the focus while its page has it", async () => {
  // Playwright makes every page believe that it has the focus. Without that, the frame has none while the page inside
  // has it.
  const session = await app.context.newCDPSession(app.frame)
  await session.send("Emulation.setFocusEmulationEnabled", { enabled: false })
  expect(await app.frame.evaluate("document.hasFocus()")).toBe(false)
  // The host reads the focus together with the size.
  await app.resize(900, 700)
  // Polling for the new width also waits for the focus that arrives with it, so `isFocused` can be
  // read once afterwards.
  await expect.poll(() => app.main(({ window }) => window.getSize()[0])).toBeGreaterThanOrEqual(900)
  expect(await app.main(({ window }) => window.isFocused())).toBe(true)
})

test("after the last element of a page, a dialog or a menu, Tab continues with its first one", async () => {
  // This `app` shadows the shared one, and `await using` closes it when the test ends.
  await using app = await openFixture({ hasRealFocus: true })
  async function expectOrder(page: Page, steps: [key: string, element: string][]) {
    for (const [key, element] of steps) {
      await app.frame.keyboard.press(key)
      // An element remains the active one of its document when another document has the focus, so
      // `hasFocus` is needed to tell the two pages apart.
      const isFocused = `document.hasFocus() && document.activeElement.matches("${element}")`
      await expect.poll(() => page.evaluate(isFocused), { message: `${element} after ${key}` }).toBe(true)
    }
  }
  await app.page.getByLabel("Draft").click()
  // Starting in the Draft field, Shift+Tab first lands on the body and then wraps to the last
  // element, and Tab goes the same way back.
  await expectOrder(app.page, [
    ["Shift+Tab", "body"],
    ["Shift+Tab", "input"],
    ["Tab", "body"],
    ["Tab", "textarea"]
  ])
  const answer = app.main(({ dialog, window }) =>
    dialog.showMessageBox(window, { message: "论文", buttons: ["是", "否"] })
  )
  await app.frame.getByRole("alertdialog").waitFor()
  await expectOrder(app.frame, [
    ["Tab", "button:first-child"],
    ["Shift+Tab", "button:last-child"]
  ])
  // Escape closes the message box, so `answer` settles before the menu is opened.
  await app.frame.keyboard.press("Escape")
  await answer
  await app.main(({ Menu, window }) => Menu.buildFromTemplate([{ label: "剪切" }, { label: "粘贴" }]).popup({ window }))
  await app.frame.getByRole("menu").waitFor()
  await expectOrder(app.frame, [
    ["Shift+Tab", "button:last-child"],
    ["Tab", "button:first-child"]
  ])
})

test("a message box returns the clicked button or, on Escape, the cancel button, and draws Chinese with the shipped font", async () => {
  const ask = () =>
    app.main(({ dialog, window }) =>
      dialog.showMessageBox(window, { message: "“论文”没有响应", buttons: ["重启", "导出", "等待"], cancelId: 2 })
    )
  const clicked = ask()
  await button("导出").click()
  // The response is an index into `buttons`, counted from zero: 重启 is 0, 导出 is 1, 等待 is 2.
  expect((await clicked).response).toBe(1)
  // Faces that are merely declared are left out, because a browser loads one when some text needs
  // it.
  const loadedFonts = `[...document.fonts].filter((font) => font.status === "loaded").map((font) => font.family).join()`
  await expect.poll(() => app.frame.evaluate(loadedFonts)).toMatch(/Noto Sans SC.*Han Marks/)

  const escaped = ask()
  // Escape is pressed on button 0, so a result of 2 must come from `cancelId` and not from the
  // focused button.
  await button("重启").press("Escape")
  expect((await escaped).response).toBe(2)
})

test("the dialog of a page's `confirm` is in the page's language", async () => {
  // Playwright dismisses a dialog by itself when nobody listens for it. The empty listener keeps
  // this one open for the click below.
  app.page.once("dialog", () => undefined)
  const answer = app.evaluate(`confirm("删除吗？")`)
  await button("确定").click()
  expect(await answer).toBe(true)
})

test("the open dialog lists matching files in natural order, and says what is wrong with a typed path", async () => {
  const chosen = app.main(
    ({ dialog }, defaultPath) =>
      dialog.showOpenDialog({
        defaultPath,
        properties: ["multiSelections"],
        filters: [{ name: "TeX", extensions: ["tex"] }]
      }),
    papers
  )
  // The folder is listed although it does not match the filter.
  await expect.poll(() => app.frame.getByRole("option").allTextContents()).toEqual(["图表", "第2章.tex", "第10章.tex"])
  await app.frame.getByLabel("位置").fill("/没有")
  await button("打开").click()
  // A wrong path leaves the dialog open with `chosen` still pending, so the same dialog can go on
  // to a valid folder.
  await app.frame.getByText("找不到“没有”。").waitFor()
  await app.frame.getByLabel("位置").fill(papers)
  await app.frame.getByRole("listbox").selectOption(["第2章.tex", "第10章.tex"])
  await button("打开").click()
  expect((await chosen).filePaths).toEqual([join(papers, "第2章.tex"), join(papers, "第10章.tex")])
})

test("the folder dialog can create a folder, and returns it", async () => {
  const chosen = app.main(
    ({ dialog }, defaultPath) => dialog.showOpenDialog({ defaultPath, properties: ["openDirectory"] }),
    papers
  )
  await app.frame.getByRole("option", { name: "图表" }).dblclick()
  await app.frame.getByText("没有可选的内容").waitFor()
  await button("新建文件夹").click()
  await app.frame.getByPlaceholder("新建文件夹").fill("附录")
  await app.frame.keyboard.press("Enter")
  // Choosing before the dialog has entered the new folder could return 图表 instead.
  await expect.poll(() => app.frame.getByLabel("位置").inputValue()).toContain("附录")
  await button("选择").click()
  expect((await chosen).filePaths).toEqual([join(papers, "图表", "附录")])
})

test("the save dialog asks before it returns an existing file, accepts a typed folder, and adds the extension", async () => {
  const chosen = app.main(
    ({ dialog }, defaultPath) =>
      dialog.showSaveDialog({
        defaultPath,
        filters: [{ name: "图片", extensions: ["png"] }],
        properties: ["showOverwriteConfirmation"]
      }),
    join(papers, "封面.png")
  )
  await button("保存").click()
  // Refusing to overwrite leads back to the save dialog, where name and folder can still be
  // changed.
  await app.frame.getByRole("alertdialog").getByRole("button", { name: "取消" }).click()
  // The name contains a dot, so the part after it must not pass for an extension: `.png` is still
  // appended.
  await app.frame.getByLabel("名称").fill("封底 2.1 版")
  await app.frame.getByLabel("位置").fill(join(papers, ".."))
  await button("保存").click()
  expect(await chosen).toEqual({ canceled: false, filePath: join(papers, "../封底 2.1 版.png") })
})

test("a right click opens the app's menu, whose roles work on the page and the clipboard", async () => {
  await app.main(async ({ clipboard, Menu, window }) => {
    await clipboard.writeText("摘要")
    window.webContents.on("context-menu", (_event, { isEditable }) => {
      // Paste is enabled just for an editable target, so the test also depends on `isEditable`
      // being reported for the field.
      const submenu = [{ role: "paste" as const, enabled: isEditable }]
      Menu.buildFromTemplate([
        { type: "separator" },
        { label: "无", enabled: false },
        { label: "编辑", submenu }
      ]).popup()
    })
  })
  await app.click(app.page.getByLabel("Draft"), { button: "right" })
  await app.frame.getByRole("menu").waitFor()
  // A separator with nothing above it is not drawn.
  expect(await app.frame.getByRole("separator").count()).toBe(0)
  // ArrowDown has to skip the disabled first item to reach 编辑, ArrowRight opens its submenu, and
  // Enter pastes.
  for (const key of ["ArrowDown", "ArrowRight", "Enter"]) await app.frame.keyboard.press(key)
  await expect.poll(() => app.page.getByLabel("Draft").inputValue()).toBe("摘要")
})

test("a picture can be copied to and read from the clipboard", async () => {
  const size = await app.main(async ({ clipboard, ClipboardItem, nativeImage, window }) => {
    const png = (await window.webContents.capturePage()).resize({ width: 20, height: 10 }).toPNG()
    await clipboard.write([new ClipboardItem({ "image/png": new Blob([png]) })])
    // With an empty clipboard `item` is undefined, and so is the size, which fails the comparison
    // below.
    const [item] = await clipboard.read()
    return (
      item && nativeImage.createFromBuffer(Buffer.from(await (await item.getType("image/png")).arrayBuffer())).getSize()
    )
  })
  expect(size).toEqual({ width: 20, height: 10 })
})
