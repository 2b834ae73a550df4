/*
 * Tests the tab strip in a real browser, inside the title bar and against a test server.
 * `openStrip` creates one session for each name, mounts the page and waits until the tabs are
 * visible. The tests then act with the pointer and the keyboard, and compare the page with the tab
 * store, the server or the count of rename requests. Most checks poll, because selecting, sorting
 * and renaming take effect asynchronously; a check without polling relies on an earlier wait or on
 * an immediate effect.
 */
import { createRoot, type ParentProps } from "solid-js"
import { expect, onTestFinished, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { Titlebar } from "#renderer/app/titlebar/titlebar.tsx"
import { ToastRegion } from "#renderer/kit/toast/region.tsx"
import { registerEditor } from "#renderer/prompt/composer/handle.ts"
import { type ShellSidebar, ShellSidebarProvider } from "#renderer/state/shell-sidebar.ts"
import { type Tabs, useTabs } from "#renderer/state/tabs/tabs.ts"
import { ServerConnection } from "#renderer/sync/server/connection.ts"
import { createTestPlatform, mount } from "#renderer/test/platform.tsx"
import { inputMethod, mouse, waitForFrames } from "#renderer/test/pointer.ts"
import { type ServerOptions, startServer } from "#renderer/test/server.ts"
import { createSession, pageOn, prompt } from "#renderer/test/state.tsx"

/**
 * In document order, so that comparing the list also checks the order of the tabs.
 */
const titles = () => [...document.querySelectorAll('[data-slot="tab-title"]')].map((title) => title.textContent)
/**
 * Contains all text of the active link, which is why the tests look for a part of it.
 */
const shown = () => document.querySelector('[aria-current="page"]')?.textContent
const tab = (name: string) => page.getByRole("link", { name })
/**
 * A locator searches anew at each use, so this constant also works for fields that open later.
 */
const field = page.getByRole("textbox", { name: "对话标题" })

async function openStrip(names: string[], options?: ServerOptions, workbench?: ShellSidebar) {
  await page.viewport(1000, 500)
  const server = await startServer(options)
  // The request handler below reads this object at each call, so a test can set `refused` after
  // mounting.
  const renames = { sent: 0, refused: false }
  const platform = createTestPlatform({
    openPath: async () => {},
    async fetch(input, init) {
      const request = new Request(input, init)
      if (request.method !== "PATCH") return fetch(request)
      // Counts before the refusal, so that refused requests are included.
      renames.sent++
      if (!renames.refused) return fetch(request)
      return Response.json({ name: "UnknownError", data: { message: "磁盘已满" } }, { status: 500 })
    }
  })
  // Assigned while the view renders, so it can only be used after `mount`.
  let tabs!: Tabs
  function view() {
    tabs = useTabs()
    // The extra input gives tests a focusable element outside of the strip.
    return [<Titlebar />, <ToastRegion />, <input aria-label="输入" />]
  }
  const Page = pageOn(server)
  const wrapper = (props: ParentProps) =>
    workbench ? (
      <ShellSidebarProvider value={workbench}>
        <Page>{props.children}</Page>
      </ShellSidebarProvider>
    ) : (
      <Page>{props.children}</Page>
    )
  await mount(view, { platform, wrapper })

  const add = (sessionId: string) => tabs.addSessionTab({ server: ServerConnection.key(server.connection), sessionId })
  const ids: string[] = []
  // Creates the sessions one after another, so that `ids` has the same order as `names`.
  for (const title of names) ids.push(await createSession(server, { title }))
  ids.forEach(add)
  await expect.poll(titles).toEqual(names)
  // Asks the server, because the page already shows a new title before the request has succeeded.
  const storedTitle = async () => (await server.client.session.get({ sessionID: ids[0]! })).data.title
  return { server, tabs, ids, add, renames, storedTitle }
}

test("Enter in an input method doesn't end the renaming, and the next Enter sends one request", async () => {
  const { renames, storedTitle } = await openStrip(["旧标题"])
  await tab("旧标题").click({ button: "right" })
  await page.getByRole("menuitem", { name: "重命名" }).click()
  await expect.element(field).toHaveFocus()
  // The composition stays open until `commit`, so the Enter in between belongs to the input
  // method.
  await inputMethod.compose("zhaiyao")
  await userEvent.keyboard("{Enter}")
  await inputMethod.commit("摘要")
  await expect.element(field).toHaveValue("摘要")
  await userEvent.keyboard("{Enter}")
  await expect.poll(storedTitle).toBe("摘要")
  // A second request would show that Enter and a following blur both saved the title.
  expect([titles(), renames.sent]).toEqual([["摘要"], 1])
})

test("a click elsewhere saves the title, Escape and a blank title don't, and a failure restores the old one", async () => {
  const { renames } = await openStrip(["旧标题"])
  // Leaves the field open, so that each case can end the renaming in its own way.
  async function type(text: string) {
    await tab("旧标题").dblClick()
    await field.fill(text)
  }
  await type("不要")
  await userEvent.keyboard("{Escape}")
  // A full-width and a normal space. `trim` removes both, so the title counts as blank.
  await type("　 ")
  await userEvent.keyboard("{Enter}")
  expect([titles(), field.query()]).toEqual([["旧标题"], null])

  renames.refused = true
  await type("新标题")
  await mouse.click({ x: 300, y: 300 })
  // The old title returns before the error is reported, so the titles can be compared once the
  // message is visible.
  await expect.element(page.getByText("磁盘已满")).toBeVisible()
  // The count covers the whole test: a single request means that Escape and the blank title sent
  // none.
  expect([titles(), renames.sent]).toEqual([["旧标题"], 1])
})

test("the number shortcuts use the new order after a drag, and a middle click closes a tab without selecting it", async () => {
  const { tabs, ids } = await openStrip(["引言", "方法", "结论"])
  await mouse.move(tab("引言").element())
  // Waits for the sorting code, so that it is loaded before the button goes down.
  await import("#renderer/kit/panel/tab-sorting.tsx")
  await waitForFrames(2)
  await mouse.down()
  // Moves 23 × 20 = 460 pixels to the right in small steps, which takes the first tab past the
  // other two.
  for (let step = 0; step < 23; step++) await mouse.moveBy(20, 0)
  await mouse.up()
  await expect.poll(() => tabs.store.at(-1)).toMatchObject({ sessionId: ids[0] })
  await expect.poll(titles).toEqual(["方法", "结论", "引言"])

  await userEvent.keyboard("{Control>}1{/Control}")
  await expect.poll(shown).toContain("方法")
  // Going back from the first tab wraps around to the last one.
  await userEvent.keyboard("{Control>}{PageUp}{/Control}")
  await expect.poll(shown).toContain("引言")
  // A doubled bracket types a single "[". The left neighbour would be "结论", but the shortcut
  // returns to the tab that was active before.
  await userEvent.keyboard("{Control>}[[{/Control}")
  await expect.poll(shown).toContain("方法")
  await tab("结论").click({ button: "middle" })
  await expect.poll(titles).toEqual(["方法", "引言"])
  expect(shown()).toContain("方法")
})

test("Escape cancels a drag, and the focused field doesn't get the key", async () => {
  await openStrip(["引言", "方法"])
  const input = page.getByRole("textbox", { name: "输入" }).element()
  // Records keys that reach the focused input, which must not react to the Escape of a drag.
  const heard = vi.fn()
  input.addEventListener("keydown", heard)
  await userEvent.click(input)
  await mouse.move(tab("引言").element())
  await import("#renderer/kit/panel/tab-sorting.tsx")
  await waitForFrames(2)
  await mouse.down()
  for (let step = 0; step < 12; step++) await mouse.moveBy(20, 0)
  // Makes sure that the drag has already changed the order, or else the cancellation would prove
  // nothing.
  await expect.poll(() => titles()[0]).toBe("方法")
  await userEvent.keyboard("{Escape}")
  // The button is still down. Moving on must not resume the cancelled drag.
  await mouse.moveBy(20, 0)
  await mouse.up()
  await expect.poll(titles).toEqual(["引言", "方法"])
  expect([heard.mock.calls, document.activeElement]).toEqual([[], input])
})

test("the active tab stays visible when the window becomes narrower", async () => {
  const { tabs } = await openStrip(["引言", "方法", "数据", "结果", "讨论", "结论"])
  await tabs.select(tabs.store.at(-1)!)
  await expect.poll(shown).toContain("结论")
  await page.viewport(280, 500)
  const strip = document.querySelector('[data-slot="titlebar-tabs"]')!
  // Without this overflow, the next check would also pass for a strip that never scrolls.
  await expect.poll(() => strip.scrollWidth - strip.clientWidth).toBeGreaterThan(20)
  // The distance that is left to the right end: with 600 of content, 200 visible and 400 scrolled,
  // it is 0.
  await expect.poll(() => strip.scrollWidth - strip.clientWidth - strip.scrollLeft).toBeLessThan(20)
})

test("a double click on a tab that scrolls into view renames it, and doesn't hit its close button", async () => {
  await openStrip(["引言", "方法", "结论"])
  await mouse.click(tab("引言").element())
  await expect.poll(shown).toContain("引言")
  await page.viewport(320, 500)
  const strip = document.querySelector('[data-slot="titlebar-tabs"]')!
  // Makes the strip 260 pixels wide. If it had 200 of 320, the rest takes 120, and the window
  // becomes 380.
  await page.viewport(320 + 260 - strip.clientWidth, 500)
  const { left, top } = tab("结论").element().getBoundingClientRect()
  const place = { x: left + 25, y: top + 10 }
  await mouse.click(place)
  // The first click scrolls the tab, which brings a button under the resting pointer. The second
  // click has to come after that.
  await expect.poll(() => document.elementFromPoint(place.x, place.y)?.closest("button")).toBeTruthy()
  // The 2 marks this press as the second one of a double click.
  await mouse.down(2)
  await mouse.up(2)
  await expect.element(field).toHaveValue("结论")
})

test("after another tab was closed with the keyboard, the editor has the focus", async () => {
  await openStrip(["甲", "乙"])
  const element = page.getByRole("textbox", { name: "输入" }).element() as HTMLElement
  // The root gives the registration an owner, which is disposed of at the end of the test.
  createRoot((end) => {
    registerEditor({ element, focus: () => element.focus(), caret: () => undefined, setCaret: () => {} })
    onTestFinished(end)
  })
  await tab("乙").click()
  // Belongs to the first tab, which isn't the active one after the click above.
  page
    .getByRole("button", { name: /^关闭标签页/ })
    .first()
    .element()
    .focus()
  await userEvent.keyboard("{Enter}")
  await expect.poll(titles).toEqual(["乙"])
  await expect.element(page.getByRole("textbox", { name: "输入" })).toHaveFocus()
})

test("a click on a tab takes the focus from a button", async () => {
  await openStrip(["甲", "乙"])
  // A key press makes the browser treat the focus that a script sets afterwards as visible. The
  // expectation below confirms this starting point.
  await userEvent.keyboard("{Tab}")
  const button = page
    .getByRole("button", { name: /^关闭标签页/ })
    .first()
    .element()
  button.focus()
  expect(button.matches(":focus-visible")).toBe(true)
  await tab("乙").click()
  expect(document.activeElement).toBe(document.body)
})

test("selecting the active tab shows its conversation, and selecting another one doesn't change the layout", async () => {
  // Contains just the two functions that this test observes, hence the casts.
  const workbench = { showConversation: vi.fn(), reveal: vi.fn() }
  const { ids } = await openStrip(["引言", "方法"], {}, workbench as Partial<ShellSidebar> as ShellSidebar)
  await tab("引言").click()
  await expect.poll(shown).toContain("引言")
  expect([workbench.showConversation.mock.lastCall, workbench.reveal.mock.calls]).toEqual([[{ sessionID: ids[0] }], []])
  await tab("引言").click()
  // The counts include the first click: each click shows the conversation, but only the one on the
  // active tab reveals it.
  expect([workbench.showConversation.mock.calls.length, workbench.reveal.mock.calls.length]).toEqual([2, 1])
})

test("the tab of a deleted session can be closed", async () => {
  const { add } = await openStrip(["引言"])
  // No session has this id, so the tab gets the title for unknown ones.
  add("ses_000000000000aaaaaaaaaaaaaa")
  await tab("未知对话").hover()
  await page
    .getByRole("button", { name: /^关闭标签页/ })
    .last()
    .click()
  await expect.poll(titles).toEqual(["引言"])
})

test("the avatar shows that a session is running, and that a subagent waits for the user", async () => {
  const { server, ids } = await openStrip(["引言"], { config: { permission: { bash: "ask" } } })
  const task = { description: "查文献", prompt: "查", subagent_type: "general" }
  // The gate holds back the first reply, so that the running state can be seen. Then the subagent
  // calls bash, which needs permission.
  await server.model.say([{ gate: "start" }, { call: "task", with: task }], {
    call: "bash",
    with: { command: "ls", description: "列出文件" }
  })
  // Not awaited yet, because the turn can't end while the question is open. The abort below ends
  // it.
  const turn = prompt(server, ids[0]!)
  await expect.element(page.getByRole("img", { name: "正在处理" })).toBeInTheDocument()
  await server.model.open("start")
  await expect.element(page.getByRole("img", { name: "等你查看" })).toBeInTheDocument()
  await server.client.session.abort({ sessionID: ids[0]! })
  await turn
})

test("the preview opens when the pointer rests on a tab, moves with it to the next one, and closes with a click", async () => {
  const { server } = await openStrip(["引言", "方法"])
  const card = () => document.querySelector('[data-component="tab-preview"]')?.textContent
  // Starts away from the tabs, so that the next move really enters one.
  await mouse.move({ x: 300, y: 300 })
  await mouse.move(tab("引言").element())
  await expect.poll(card).toContain("引言")
  await mouse.move(tab("方法").element())
  await expect.poll(card).toContain(`方法`)
  expect(card()).toContain(server.directory.split("/").at(-1))
  await mouse.click(tab("方法").element())
  // Needs no polling, because pressing the button closes the card at once.
  expect(card()).toBeUndefined()
})

test("a closed draft without a project leads to its files, one that became a conversation doesn't need to", async () => {
  vi.spyOn(ServerConnection, "builtin").mockReturnValue(true)
  const folder = (digit: string) => `workspaces/${digit.repeat(8)}-0000-4000-8000-000000000000`
  // Both folders contain a file, so only the promotion of the first draft can explain a missing
  // notice.
  const files = { [`${folder("1")}/下载/论文.pdf`]: "", [`${folder("2")}/下载/论文.pdf`]: "" }
  const { server, tabs, ids } = await openStrip(["一"], { files })
  const key = ServerConnection.key(server.connection)
  const notices = page.getByText("无项目对话里留有文件")
  const openDraft = (digit: string) =>
    tabs.newDraft({ server: key, directory: `${server.directory}/${folder(digit)}` }, undefined, undefined, {
      draftID: digit
    })

  await openDraft("1")
  await tabs.promoteDraft("1", { server: key, sessionId: ids[0]! })
  await openDraft("2")
  // The promoted draft shares the tab of the existing session, so index 1 is the second draft.
  expect(tabs.store).toHaveLength(2)
  await tabs.closeTab(1)
  await expect.element(notices).toBeVisible()
  // A notice for the first folder would make this 2.
  expect(notices.elements()).toHaveLength(1)
})
