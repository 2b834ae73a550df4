// What the windows remember, and what they do for the user while she looks elsewhere.

import { existsSync, mkdirSync, readFileSync, renameSync, rmdirSync } from "node:fs"
import { join } from "node:path"
import type { Page } from "playwright-core"
import { expect, test } from "vitest"
import { GLOBAL_STORAGE, storeName } from "#common/store-name.ts"
import { type Desk, openDesk } from "../desk.ts"
import { ask } from "./shell/bridge.ts"

const SERVER_STORE = storeName("server", "local")

const write = (filePath: string) => ({ call: "write", with: { filePath, content: "新" } })
const said = (page: Page, text: string) => page.locator("main").getByText(text, { exact: true }).waitFor()
const dock = (page: Page) => page.locator('[data-component="dock-prompt"]')

function stored(desk: Desk, store: string, key: string) {
  const file = join(desk.storage().preferences, store)
  return existsSync(file) ? JSON.parse(JSON.parse(readFileSync(file, "utf8"))[key] ?? "null") : null
}

test("auto-accept answers unseen, hands back what it can't answer, and is off in all windows at once", async () => {
  await using desk = await openDesk({ config: { permission: { edit: "ask" } } })
  const { app, page, model } = desk
  const replies = () => app.requests.filter((request) => /\/permission\/.+\/reply/.test(request.url()))
  const switches = () => Object.values(stored(desk, SERVER_STORE, "permission")?.autoAccept ?? {})
  model.say("请讲。", write("一.md"), write("二.md"), write("三.md"), "都改好了。")
  await desk.send("你好")
  await said(page, "请讲。")
  await app.press("Control+Shift+a")
  await page.evaluate(`new MutationObserver(() => {
    globalThis.docked ||= !!document.querySelector('[data-component="dock-prompt"]')
  }).observe(document.body, { childList: true, subtree: true })`)
  await desk.send("改三处")
  await said(page, "都改好了。")
  expect(replies().map((request) => request.postDataJSON())).toEqual(Array(3).fill({ reply: "once" }))
  expect(await page.evaluate("globalThis.docked")).toBe(false)

  await page.route("**/permission/*/reply*", (route) => route.abort())
  model.say(write("四.md"), "也改好了。")
  await desk.send("再改一处")
  await dock(page).waitFor()
  await page.unrouteAll()
  await dock(page).getByRole("button", { name: "允许一次" }).click()
  await said(page, "也改好了。")

  const [session] = (await desk.client.session.list()).data
  await ask(page, "openSessionWindow", `/server/bG9jYWw/session/${session?.id}`)
  const second = await app.windowAt(1)
  await said(second, "也改好了。")
  await app.press("Control+Shift+a")
  await expect.poll(switches).toEqual([false])
  model.say(write("五.md"))
  await desk.send("最后一处")
  await Promise.all([dock(page).waitFor(), dock(second).waitFor()])
  expect((await desk.client.permission.list()).data).toHaveLength(1)
  expect([existsSync(join(desk.project, "五.md")), app.errors]).toEqual([false, []])
})

test("a store that can't be read is told of and not overwritten, and a chosen language outlasts a restart", async () => {
  await using desk = await openDesk()
  const records = () => stored(desk, SERVER_STORE, "notification")?.list.length
  const language = () => desk.page.locator("html").getAttribute("lang")
  desk.model.say("第一次。", "第二次。")
  await desk.send("你好")
  await expect.poll(records).toBe(1)
  expect(await language()).toBe("zh-Hans")
  await ask(desk.page, "storeSet", GLOBAL_STORAGE, "language", '{"locale":"en"}')

  await desk.app.close()
  const file = join(desk.storage().preferences, SERVER_STORE)
  renameSync(file, `${file}.away`)
  mkdirSync(file)
  await desk.restart()
  await said(desk.page, "第一次。")
  expect(await language()).toBe("en")
  await desk.send("再来")
  await said(desk.page, "第二次。")
  const retry = desk.page.locator(".toast-v2").getByRole("button", { name: "Try again" })
  await retry.waitFor()
  rmdirSync(file)
  renameSync(`${file}.away`, file)
  await retry.click()
  await expect.poll(records).toBe(2)
})
