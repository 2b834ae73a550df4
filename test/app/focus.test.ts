// The keyboard focus and the agent's work in windows that the user can't see. The browser decides which page is visible
// and which has the focus.

import { afterAll, expect, test } from "vitest"
import { ask } from "#test/app/shell/bridge.ts"
import { page as html, openResearchSite } from "#test/cloud/research-site.ts"
import type { Desk } from "#test/desk.ts"
import { shareDesk } from "#test/shared.ts"

const site = await openResearchSite()
afterAll(() => site[Symbol.asyncDispose]())
const sharedDesk = shareDesk({
  hasRealFocus: true,
  switches: site.switches,
  config: { permission: { "*": "allow", quorvel_browser: "allow" } }
})

const menu = `<button onclick="list.hidden = false">菜单</button><ul id="list" hidden><li>选项</li></ul>
  <script>onblur = () => (list.hidden = true)</script>`
site.answer("/notes", () => ({ body: html("笔记", `<textarea></textarea>${menu}`) }))

async function setWindowState({ app }: Desk, windowState: "minimized" | "normal") {
  const session = await app.context.newCDPSession(app.frame)
  const { windowId } = await session.send("Browser.getWindowForTarget")
  await session.send("Browser.setWindowBounds", { windowId, bounds: { windowState } })
  await session.detach()
  await expect.poll(() => app.frame.evaluate("document.hidden")).toBe(windowState === "minimized")
}

/** The ref of the menu's button. */
const menuIn = (answer: string) => /\[(e\d+) [^\]]*菜单/.exec(answer)?.[1]

async function startConversation(desk: Desk) {
  desk.model.say("你好！")
  await desk.send("你好")
  await desk.page.getByText("你好！", { exact: true }).waitFor()
  const sessionID = (await desk.client.session.list()).data[0]!.id
  /** Makes the model call the browser in one answer, and returns what it has read last. */
  return async function browse(...commands: { action: string; ref?: string | undefined }[]) {
    const url = `${site.library}/notes`
    const calls = commands.map((command) => ({ call: "quorvel_browser", with: { url, ...command } }))
    desk.model.say(...calls, "好")
    await desk.client.session.prompt({ sessionID, parts: [{ type: "text", text: "继续" }] })
    const messages: { role: string; content: unknown }[] = desk.model.requests.at(-1)?.body.messages
    return String(messages.findLast(({ role }) => role === "tool")?.content)
  }
}

test("the agent opens the research browser and clicks in it while the window is minimized", async () => {
  const desk = await sharedDesk()
  const browse = await startConversation(desk)
  await setWindowState(desk, "minimized")
  const opened = await browse({ action: "open" })
  expect(opened).toContain("笔记")
  const click = { action: "click", ref: menuIn(opened) }
  expect(await browse(click)).toContain("选项")
  expect(await browse({ action: "screenshot" })).toContain("截图的像素")
  await expect.poll(() => desk.page.evaluate("document.hidden")).toBe(true)
  await setWindowState(desk, "normal")
})

test("of two windows with the same conversation, the agent opens the browser in the one that isn't minimized", async () => {
  const desk = await sharedDesk()
  const { app, page } = desk
  const browse = await startConversation(desk)
  const [session] = (await desk.client.session.list()).data
  await ask(page, "openSessionWindow", `/server/bG9jYWw/session/${session!.id}`)
  const second = await app.windowAt(1)
  await second.getByText("你好！", { exact: true }).waitFor()
  await setWindowState(desk, "minimized")
  expect(await browse({ action: "open" })).toContain("笔记")
  const address = (window: typeof page) => window.getByLabel("网址或文献关键词").count()
  expect([await address(page), await address(second)]).toEqual([0, 1])
  await setWindowState(desk, "normal")
})

test("typing goes on where the user has left it when the window becomes active again, and while the agent clicks", async () => {
  const desk = await sharedDesk()
  const { app, editor } = desk
  const { keyboard } = app.frame
  const browse = await startConversation(desk)
  const opened = await browse({ action: "open" })
  const notes = (await app.pageAt(/\/notes$/)).locator("textarea")
  await notes.click()
  await keyboard.type("一")
  await expect.poll(() => notes.inputValue()).toBe("一")
  await setWindowState(desk, "minimized")
  await setWindowState(desk, "normal")
  await expect.poll(() => notes.page().evaluate("document.hasFocus()")).toBe(true)
  await keyboard.type("二")
  await expect.poll(() => notes.inputValue()).toBe("一二")

  await editor.click()
  await keyboard.type("half a ")
  // The menu stays open although the page has lost the keyboard.
  expect(await browse({ action: "click", ref: menuIn(opened) }, { action: "snapshot" })).toContain("选项")
  await keyboard.type("message")
  await expect.poll(() => editor.innerText()).toBe("half a message")
  expect(await notes.inputValue()).toBe("一二")
})
