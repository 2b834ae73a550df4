// What several windows share, and how they act in the background.

import { existsSync, mkdirSync, readFileSync, renameSync, rmdirSync } from "node:fs"
import { join } from "node:path"
import type { Page } from "playwright-core"
import { expect, test } from "vitest"
import { GLOBAL_STORAGE, storeName } from "#common/page-store/store-name.ts"
import { ask } from "#test/app/shell/bridge.ts"
import type { Desk } from "#test/desk.ts"
import { shareDesk } from "#test/shared.ts"

const sharedDesk = shareDesk({ config: { permission: { edit: "ask" } } })

const SERVER_STORE = storeName("server", "local")

const write = (filePath: string) => ({ call: "write", with: { filePath, content: "新" } })

const said = (page: Page, text: string) => page.locator("main").getByText(text, { exact: true }).waitFor()

const dock = (page: Page) => page.locator('[data-component="dock-prompt"]')

function stored(desk: Desk, store: string, key: string) {
  const file = join(desk.storage().preferences, store)
  return existsSync(file) ? JSON.parse(JSON.parse(readFileSync(file, "utf8"))[key] ?? "null") : null
}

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

test("auto-accept answers requests in the background, leaves to the user what it can't answer, and is switched off in all windows at once", async () => {
  const desk = await sharedDesk()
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
  // The new window is offset, so that the title bar of the first one stays visible.
  expect(await second.evaluate<number>("screenY")).toBeGreaterThan(await page.evaluate<number>("screenY"))
  await app.press("Control+Shift+a")
  await expect.poll(switches).toEqual([false])
  model.say(write("五.md"))
  await desk.send("最后一处")
  await Promise.all([dock(page).waitFor(), dock(second).waitFor()])
  expect((await desk.client.permission.list()).data).toHaveLength(1)
  expect([existsSync(join(desk.project, "五.md")), app.errors]).toEqual([false, []])
})

test("an unsent message is shared by all windows: closing one loses none of it, and sending it clears both", async () => {
  const desk = await sharedDesk()
  const { app, page, model } = desk
  model.say("请讲。", "收到。")
  await desk.send("你好")
  await said(page, "请讲。")
  const [session] = (await desk.client.session.list()).data
  async function open() {
    await ask(page, "openSessionWindow", `/server/bG9jYWw/session/${session?.id}`)
    const window = await app.windowAt(1)
    return { window, editor: window.locator('main [role="textbox"][contenteditable]') }
  }

  const second = await open()
  await second.editor.click()
  await second.window.keyboard.insertText("第三章要重写，理由很长")
  await second.window.evaluate(`void setTimeout(api.runDesktopMenuAction, 0, "window.close")`)
  await expect.poll(() => desk.editor.textContent()).toBe("第三章要重写，理由很长")
  await desk.editor.press("ControlOrMeta+End")
  await page.keyboard.insertText("。")

  const third = await open()
  await expect.poll(() => third.editor.textContent()).toBe("第三章要重写，理由很长。")
  await desk.editor.press("Enter")
  await said(third.window, "收到。")
  await expect.poll(() => third.editor.textContent()).toBe("")
  expect([await desk.editor.textContent(), app.errors]).toEqual(["", []])
})

test("an answer to the agent's question is begun in one window and sent from another, and counts as sent in both", async () => {
  const desk = await sharedDesk()
  const { app, page, model } = desk
  const question = { question: "怎么改？", header: "一", options: [{ label: "不改", description: "" }] }
  model.say({ call: "question", with: { questions: [question] } }, "明白了")
  await desk.send("问我吧")
  const ownAnswer = (page: Page) => page.getByRole("group", { name: "助手想问你" }).getByRole("textbox")
  await page.getByRole("radio", { name: "自己填写" }).waitFor()
  const [session] = (await desk.client.session.list()).data
  await ask(page, "openSessionWindow", `/server/bG9jYWw/session/${session?.id}`)
  const second = await app.windowAt(1)
  await second.getByRole("radio", { name: "自己填写" }).click()
  await ownAnswer(second).fill("拆成两章")
  await expect.poll(() => ownAnswer(page).inputValue()).toBe("拆成两章")
  await page.getByRole("button", { name: "提交" }).click()
  await Promise.all([said(page, "明白了"), said(second, "明白了")])
  expect(await second.getByText("你刚才输入的内容还在").count()).toBe(0)
})

test("a theme applies to every window and its frame, and to the next start from the first paint", async () => {
  const desk = await sharedDesk()
  const { app, page } = desk
  const settings = join(app.userData, "kestrune.settings")
  const frameColor = () => existsSync(settings) && JSON.parse(readFileSync(settings, "utf8")).backgroundColor
  await desk.editor.waitFor()
  // Reads the colours before the module scripts run, which start after the document has become interactive.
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

test("a damaged store is reported and not overwritten, and a chosen language survives a restart", async () => {
  const desk = await sharedDesk()
  const language = () => desk.page.locator("html").getAttribute("lang")
  desk.model.say("第一次。", "第二次。")
  await desk.send("你好")
  await said(desk.page, "第一次。")
  const [session] = (await desk.client.session.list()).data
  const isOwn = (record: { session: string }) => record.session === session!.id
  const records = () => stored(desk, SERVER_STORE, "notification")?.list.filter(isOwn).length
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
