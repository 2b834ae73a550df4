import { expect, onTestFinished, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { readSessionTabsRemovedDetail, SESSION_TABS_REMOVED_EVENT } from "#renderer/state/tabs/removed.ts"
import { ServerConnection } from "#renderer/sync/server/connection.ts"
import { inputMethod } from "#renderer/test/pointer.ts"
import { addMessageBox } from "#renderer/test/prompt.tsx"
import { startServer } from "#renderer/test/server.ts"
import { createSession } from "#renderer/test/state.tsx"
import { openTimeline, SLOW } from "#renderer/test/timeline.tsx"

vi.setConfig({ testTimeout: 60_000 })

const field = page.getByRole("textbox", { name: "对话标题" })

async function choose(item: string) {
  await page.getByRole("button", { name: "更多选项" }).click()
  await page.getByRole("menuitem", { name: item }).click()
}

test("a title is saved once, not by the Enter of an input method, and stays in the field if saving fails", async () => {
  const server = await startServer()
  await openTimeline(server, await createSession(server, { title: "初稿" }))
  const renames = async () => (await server.relay.requests()).filter(({ method }) => method === "PATCH")

  await page.getByRole("button", { name: "初稿" }).click()
  await field.fill(" 初稿 ")
  await userEvent.keyboard("{Enter}")
  await expect.element(page.getByRole("button", { name: "初稿" })).toHaveFocus()

  await choose("重命名")
  await expect.element(field).toHaveFocus()
  await inputMethod.compose("ding")
  await userEvent.keyboard("{Enter}")
  await inputMethod.commit("定稿")
  expect(await renames()).toEqual([])
  await userEvent.keyboard("{Enter}{Tab}")
  await expect.element(page.getByRole("button", { name: "定稿" }), SLOW).toBeVisible()
  expect(await renames()).toHaveLength(1)

  await page.getByRole("button", { name: "定稿" }).click()
  await field.fill("终稿")
  await server.relay.cut()
  await userEvent.keyboard("{Enter}")
  await expect.element(page.getByText("无法重命名对话"), SLOW).toBeVisible()
  await expect.element(field).toHaveValue("终稿")
})

test("deleting a conversation asks first, opens the next one with the focus in its message box, and closes the tabs of its subagents' sessions too", async () => {
  const server = await startServer()
  const neighbour = await createSession(server, { title: "留下" })
  const doomed = await createSession(server, { title: "删掉" })
  const child = await createSession(server, { parentID: doomed })
  const view = await openTimeline(server, doomed)
  const removed = new Promise<Event>((tell) => addEventListener(SESSION_TABS_REMOVED_EVENT, tell, { once: true }))
  await expect.poll(() => view.sync().data.status, SLOW).toBe("complete")
  await view.sync().session.sync(child)
  const messageBox = addMessageBox()

  await choose("删除…")
  await page.getByRole("button", { name: "删除对话" }).click()
  await expect.element(page.getByRole("heading", { name: "留下" }), SLOW).toBeVisible()
  await expect.poll(() => document.activeElement).toBe(messageBox)
  expect(readSessionTabsRemovedDetail(await removed)).toMatchObject({
    server: ServerConnection.key(server.connection),
    sessionIDs: [doomed, child]
  })
  expect((await server.client.session.list({})).data.map(({ id }) => id)).toEqual([neighbour])
})

test("a field that the user clicks as soon as a conversation was deleted keeps the focus", async () => {
  const server = await startServer()
  await createSession(server, { title: "留下" })
  const view = await openTimeline(server, await createSession(server, { title: "删掉" }))
  await expect.poll(() => view.sync().data.status, SLOW).toBe("complete")
  addMessageBox()
  const clicked = document.body.appendChild(document.createElement("input"))
  onTestFinished(() => clicked.remove())
  const click = new Promise((done) =>
    addEventListener(SESSION_TABS_REMOVED_EVENT, () => setTimeout(() => done(clicked.focus())), { once: true })
  )

  await choose("删除…")
  await page.getByRole("button", { name: "删除对话" }).click()
  await click
  // The message box would take the focus in the next frame.
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect(document.activeElement).toBe(clicked)
})

test("a conversation can be published and withdrawn if the server has a share service", async () => {
  const server = await startServer({ hasShareService: true })
  const sessionID = await createSession(server)
  await openTimeline(server, sessionID)
  const link = async () => (await server.client.session.get({ sessionID })).data.share?.url

  await choose("分享…")
  await page.getByRole("button", { name: "发布链接" }).click()
  await expect.element(page.getByText("https://share.test/s1"), SLOW).toBeVisible()
  expect(await link()).toBe("https://share.test/s1")

  await page.getByRole("button", { name: "停止分享" }).click()
  await expect.element(page.getByText("https://share.test/s1"), SLOW).not.toBeInTheDocument()
  expect(await link()).toBeUndefined()
})
