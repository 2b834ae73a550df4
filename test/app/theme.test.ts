// The chosen theme in the real window: before the first paint, in the window's frame and in a second window.

import { existsSync, readFileSync } from "node:fs"
import { join } from "node:path"
import type { Page } from "playwright-core"
import { expect, test } from "vitest"
import { openDesk } from "../desk.ts"
import { ask } from "./shell/bridge.ts"

const [ID, SCHEME, DARK_CSS] = ["kestrune-theme-id", "kestrune-color-scheme", "kestrune-theme-css-dark"]

const READ_LOOK = `(() => {
  const root = document.documentElement
  const style = getComputedStyle(root)
  return {
    theme: root.dataset.theme,
    preload: !!document.getElementById("mq-theme-preload"),
    background: root.style.backgroundColor,
    sheet: style.getPropertyValue("--background-base"),
    orange: style.getPropertyValue("--v2-avatar-bg-orange")
  }
})()`

const look = (page: Page) => page.evaluate<{ theme: string; sheet: string }>(READ_LOOK)
const store = (page: Page, values: Record<string, string>) =>
  page.evaluate(`void Object.assign(localStorage, ${JSON.stringify(values)})`)

test("a theme reaches every window and its frame, and paints the next start before the app runs", async () => {
  await using desk = await openDesk()
  const { app, page } = desk
  const settings = join(app.userData, "kestrune.settings")
  const frameColor = () => existsSync(settings) && JSON.parse(readFileSync(settings, "utf8")).backgroundColor
  await desk.editor.waitFor()
  // Module scripts run after the document has become interactive.
  await page.addInitScript(`document.addEventListener("readystatechange", () => (globalThis.early ??= ${READ_LOOK}))`)
  async function lookBeforeApp() {
    await page.reload()
    await desk.editor.waitFor()
    return page.evaluate("globalThis.early")
  }

  await store(page, { [ID]: "mq-1", [SCHEME]: "dark", [DARK_CSS]: "x" })
  expect(await lookBeforeApp()).toMatchObject({ theme: "mq-2", preload: false })
  expect(await page.evaluate(`localStorage.getItem("${DARK_CSS}")`)).toBeNull()

  const session = (await desk.client.session.create()).data
  await ask(page, "openSessionWindow", `/server/bG9jYWw/session/${session.id}`)
  const second = await app.windowAt(1)
  await second.locator("main").waitFor()
  await store(second, { [ID]: "pine" })
  await expect.poll(() => look(page)).toMatchObject({ theme: "pine" })
  const { sheet } = await look(page)
  await expect.poll(frameColor).toBe(sheet)

  const dark = { theme: "pine", background: "rgb(8, 8, 8)", orange: "#723d22ff", sheet }
  expect(await lookBeforeApp()).toEqual({ ...dark, preload: true })
  await expect.poll(() => look(page)).toEqual({ ...dark, preload: false })

  await store(second, { [SCHEME]: "light" })
  await expect.poll(() => look(page)).toMatchObject({ theme: "pine", orange: "#ee7330ff" })
  await expect.poll(frameColor).toBe((await look(page)).sheet)
  expect(app.errors).toEqual([])
})
