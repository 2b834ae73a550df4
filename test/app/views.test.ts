// The pages of the web products over the app's own page, with a fake site for the products.

import { type AddressInfo, createServer } from "node:net"
import { afterAll, expect, onTestFinished, test } from "vitest"
import type { PageBounds } from "#common/bridge/occlusion.ts"
import { PRODUCT_VARIABLES } from "#common/product.ts"
import { ask } from "#test/app/shell/bridge.ts"
import { event, serveAgent } from "#test/cloud/agents.ts"
import { openCloud } from "#test/cloud/cloud.ts"
import { openSite } from "#test/cloud/product-site.ts"
import { sessionCookies } from "#test/cloud/sign-in.ts"
import { type Desk, openDesk } from "#test/desk.ts"
import { shareDesk } from "#test/shared.ts"
import { untilReloaded } from "#test/sign-in.ts"

const REGION: PageBounds = { x: 600, y: 100, width: 400, height: 300 }
const DOCUMENT = "6f1c2a34-0000-4000-8000-00000000000a"

const cloud = await openCloud()
const site = await openSite()
afterAll(() => Promise.all([cloud[Symbol.asyncDispose](), site[Symbol.asyncDispose]()]))
const sharedDesk = shareDesk({ cloud, env: site.env })

/**
 * The positions and sizes of all visible views, in pixels of the window. The app's own page has no position, and is
 * left out.
 */
const visibleViews = ({ app }: Desk) =>
  app.frame.evaluate<number[][]>(`[...document.querySelectorAll("controlledframe")]
    .filter(({ style }) => style.visibility === "visible" && style.left)
    .map((view) => [view.offsetLeft, view.offsetTop, view.offsetWidth, view.offsetHeight])`)

/** Returns a function that gives the states of the product views which the page has received since the last call. */
async function listen({ page }: Desk) {
  await page.evaluate(`globalThis.told = []; api.quorvel.subscribe((state) => told.push(state))`)
  return () => page.evaluate<unknown[]>("told.splice(0)")
}

/** A server that breaks every connection, either at once or after `keepWaiting`. */
async function openBrokenSite() {
  let ready: Promise<void> | undefined
  const server = createServer((socket) => {
    socket.on("error", () => {})
    void Promise.resolve(ready).then(() => socket.destroy())
  })
  const { port } = await new Promise<AddressInfo>((resolve) =>
    server.listen(0, "127.0.0.1", () => resolve(server.address() as AddressInfo))
  )
  onTestFinished(() => void server.close())
  return {
    url: `http://127.0.0.1:${port}`,
    keepWaiting() {
      const { promise, resolve } = Promise.withResolvers<void>()
      ready = promise
      return resolve
    }
  }
}

test("a product's view is shown in the region that the app's page asks for, and can't navigate to other sites", async () => {
  const desk = await sharedDesk()
  const { page, app } = desk
  const take = await listen(desk)
  const shown = () => expect.poll(() => visibleViews(desk))

  await ask(page, "setZoomFactor", 1.5)
  expect(
    await ask(page, "quorvel.show", { id: "chat", path: "/chat/abc" }, { x: -10, y: 20, width: 100, height: 50 })
  ).toBe(true)
  const chat = await app.pageAt(/\/chat\/abc$/)
  await shown().toEqual([[0, 30, 150, 75]])
  await expect.poll(() => chat.evaluate("devicePixelRatio")).toBe(1.5)
  await expect.poll(take).toContainEqual({ id: "chat", loading: true, failed: false, canGoBack: false })
  for (const location of [
    { id: "lambrek", path: `/?embed=1&doc=${DOCUMENT}` },
    { id: "chat", path: "/journal/a/b" },
    { id: "orrinford", path: "/project/" }
  ] as const)
    await expect(ask(page, "quorvel.show", location, REGION)).rejects.toThrow("Invalid product path")
  expect(site.requests).toEqual([{ product: "chat", path: "/chat/abc", user: "user-1" }])
  await ask(page, "setZoomFactor", 1)

  await chat.getByText("别的网站").click()
  await chat.getByText("下一段对话").click()
  await app.pageAt(/\/chat\/next$/)
  await expect.poll(take).toContainEqual({ id: "chat", loading: false, failed: false, canGoBack: true })
  await ask(page, "quorvel.show", { id: "orrinford", path: "/project/p1" }, REGION)
  await shown().toEqual([[600, 100, 400, 300]])
  // The products change their address without loading a page.
  await (await app.pageAt(/\/project\/p1$/)).evaluate(`history.pushState(null, "", "/project/p2")`)
  await expect.poll(take).toContainEqual(expect.objectContaining({ id: "orrinford", canGoBack: true }))
  await ask(page, "quorvel.hide")
  await shown().toEqual([])
  await ask(page, "quorvel.show", { id: "chat", path: "/chat/abc" }, REGION)
  expect(await take()).toContainEqual({
    id: "chat",
    loading: false,
    failed: false,
    canGoBack: true,
    closeRequested: false
  })
  expect(chat.url()).toMatch(/\/chat\/next$/)

  // Hiding the view while its sign-in is still being checked must win.
  const overtaken = `Promise.all([api.quorvel.show({ id: "orrinford" }, ${JSON.stringify(REGION)}), api.quorvel.hide()])`
  expect([(await page.evaluate<unknown[]>(overtaken))[0], await visibleViews(desk)]).toEqual([false, []])
  expect(app.errors).toEqual([])
})

test("a knowledge page is shown once it is ready and can close itself, and a page that fails is hidden so that the reason can be read", async () => {
  const broken = await openBrokenSite()
  await using desk = await openDesk({ cloud, env: { ...site.env, [PRODUCT_VARIABLES.orrinford]: broken.url } })
  const { page, app } = desk
  const take = await listen(desk)
  const shown = () => expect.poll(() => visibleViews(desk))

  const answer = site.hold()
  await ask(page, "quorvel.show", { id: "chat", path: "/journal" }, REGION)
  expect(await visibleViews(desk)).toEqual([])
  answer()
  await shown().toHaveLength(1)
  const journals = await app.pageAt(/\/journal$/)
  expect(await journals.locator("[data-icon=left]").isVisible()).toBe(false)
  await journals.evaluate(`location.assign("/")`)
  await expect.poll(take).toContainEqual(expect.objectContaining({ closeRequested: true }))
  expect([await visibleViews(desk), journals.url()]).toEqual([[], expect.stringMatching(/journal$/)])

  await ask(page, "quorvel.show", { id: "chat", path: "/subscription/requests" }, REGION)
  await shown().toHaveLength(1)
  const expo = await app.pageAt(/requests$/)
  expect(await expo.locator("#drawer").getAttribute("data-back")).toBe("1")
  expect(await expo.getByText("请求管理").count()).toBe(0)
  expect(await expo.locator(".ant-drawer-content-wrapper").evaluate(({ clientWidth }) => clientWidth)).toBe(400)
  await expo.getByText("关闭").click()
  await expect.poll(take).toContainEqual(expect.objectContaining({ closeRequested: true }))

  // The list of documents closes with anything that hides it.
  await page.evaluate(
    `globalThis.chosen = []; api.quorvel.projectManager.subscribe((selection) => chosen.push(selection))`
  )
  await ask(page, "quorvel.projectManager.show", "writing", REGION, { documentID: DOCUMENT })
  const manager = await app.pageAt(/desktop_manager=writing/)
  await shown().toHaveLength(1)
  expect(await page.evaluate("chosen")).toEqual([{ product: "writing", documentID: DOCUMENT }])
  await ask(page, "quorvel.projectManager.show", "writing", REGION, { documentID: DOCUMENT })
  expect(site.requests.filter(({ product }) => product === "lambrek")).toHaveLength(1)
  await ask(page, "quorvel.show", { id: "orrinford" }, REGION)
  await expect.poll(() => manager.isClosed()).toBe(true)

  // The app's page shows the error in the view's place. Its button tries again.
  const failure = { id: "orrinford", loading: false, failed: true, canGoBack: false }
  await expect.poll(take).toContainEqual(failure)
  expect(await visibleViews(desk)).toEqual([])
  const isAnswered = broken.keepWaiting()
  await ask(page, "quorvel.show", { id: "orrinford" }, REGION)
  await expect.poll(take).toContainEqual({ ...failure, loading: true, failed: false, closeRequested: false })
  expect(await visibleViews(desk)).toEqual([])
  isAnswered()
  await expect.poll(take).toContainEqual({ ...failure, closeRequested: false })
  expect(app.errors).toEqual([])
})

test("the agent's roundtable is shown while it runs, menus open above it, and it disappears when another user signs in", async () => {
  const desk = await sharedDesk()
  const { page, app } = desk
  cloud.answer("GET", "/scholar/roundtable/config", () => ({ max_participants: 3, max_rounds: 4, styles: ["debate"] }))
  cloud.answer("GET", "/scholar/roundtable/participants/{id}", ({ params }) => ({
    eligible: true,
    scholar_id: params.id
  }))
  cloud.answer("POST", "/scholar/roundtable/runs/{id}/interject", () => ({ data: { accepted: true } }))
  const agent = serveAgent(cloud, "/agent/scholar-roundtable/stream")
  const speak = (delta: string) => agent.send(event("speaker", { turn: 0, name: "李雷", delta }))
  const talk = { scholar_ids: [DOCUMENT], topic: "碳汇", rounds: 2, style: "debate" }
  desk.model.say({ call: "quorvel_scholar_roundtable", with: talk }, "讨论结束")
  await desk.send("请他们谈谈碳汇")
  await agent.send(event("run", { run_id: "run-00001" }))
  await speak("先看")

  const scholars = await app.pageAt(/agent_running=1/)
  const live = scholars.getByRole("region", { name: "Agent 实时学者讨论" })
  await live.getByText("先看").waitFor()
  await speak("数据")
  await live.getByText("先看数据").waitFor()
  expect(await scholars.getByText("轮数").isVisible()).toBe(false)
  await page.getByRole("textbox", { name: "参与圆桌讨论" }).fill("请问出处")
  await page.getByRole("button", { name: "发送插话" }).click()
  const interjections = () => cloud.seen("POST", "/scholar/roundtable/runs/run-00001/interject")
  await expect.poll(() => interjections()[0]?.body).toMatchObject({ text: "请问出处" })
  await page.getByText(/请问出处\s+圆桌插话 · 已接收/).waitFor()

  const visitedPages = await scholars.evaluate("history.length")
  await agent.send(event("done", {}))
  await agent.end()
  await page.getByText("讨论结束").waitFor()
  await app.pageAt(/roundtable\?c=/)
  await expect.poll(() => live.count()).toBe(0)
  // The page that showed the running roundtable is out of date, so going back must not lead there.
  expect(await scholars.evaluate("history.length")).toBe(visitedPages)

  // Without the input field, the view reaches up to the panel's header.
  await expect.poll(async () => (await visibleViews(desk))[0]?.[1]).toBeLessThan(150)
  const menu = page.getByRole("button", { name: "新建标签页" })
  const pictures = page.locator("img[data-native-preview]")
  const places = await visibleViews(desk)
  await menu.click()
  await expect.poll(() => visibleViews(desk)).toEqual([])
  expect(await pictures.count()).toBe(1)
  for (let times = 0; times < 10; times++) {
    await page.keyboard.press("Escape")
    await menu.click()
  }
  await page.keyboard.press("Escape")
  await expect.poll(() => pictures.count()).toBe(0)
  await expect.poll(() => visibleViews(desk)).toEqual(places)

  // The cookies that a product writes when another user signs in there.
  const cookies = sessionCookies(cloud.session({ userID: "user-2", secondsLeft: 7200 }))
  const write = cookies.map(({ name, value }) => `document.cookie = "${name}=${value}; path=/; secure; max-age=9000"`)
  await untilReloaded(app, () => scholars.evaluate(write.join(";")))
  expect(scholars.isClosed()).toBe(true)
  expect((await ask(page, "quorvel.info")).account?.userID).toBe("user-2")
  expect([await visibleViews(desk), app.errors]).toEqual([[], []])
})
