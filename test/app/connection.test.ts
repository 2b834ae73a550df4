// The window and a server behind a connection that breaks.

import { Effect, Exit, Scope } from "effect"
import type { Page } from "playwright-core"
import { expect, onTestFinished, test } from "vitest"
import { authTokenFromCredentials } from "#common/client/client.ts"
import { GLOBAL_STORAGE } from "#common/page-store/store-name.ts"
import { ask } from "#test/app/shell/bridge.ts"
import { type Desk, openDesk } from "#test/desk.ts"
import { startRelay } from "#test/stand-in/relay.ts"

const numbers = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, index) => `${from + index}，`)
const routeOf = (server: string, sessionID: string) =>
  `/server/${Buffer.from(server).toString("base64url")}/session/${sessionID}`
const answerIn = (page: Page) => page.locator('[data-component="text-part"] [data-component="markdown"]').last()

test("a broken connection is reported while it lasts, and afterwards the window shows everything that has happened in the meantime", async () => {
  await using desk = await openDesk({ config: { permission: { bash: "ask" } }, files: { "草稿.md": "" } })
  const { client, model } = desk
  const relay = await listBehindRelay(desk)
  const { id: sessionID } = (await client.session.create({ title: "计数" })).data
  await ask(desk.page, "openSessionWindow", routeOf(relay.url, sessionID))
  const page = await desk.app.windowAt(1)
  // Browsers limit all pages together to six connections per server, and each window needs one for its events. Seven
  // must work here.
  const authorization = `Basic ${authTokenFromCredentials(await ask(page, "awaitInitialization"))}`
  await page.evaluate(
    async ([url, headers]) => {
      const open = () => fetch(url, { headers, cache: "no-store" })
      Object.assign(globalThis, { streams: await Promise.all(Array.from({ length: 7 }, open)) })
    },
    [`${relay.url}/global/event`, { authorization }] as const
  )
  const lost = page.getByRole("alert").filter({ hasText: "连接已断开" })
  const cut = Promise.withResolvers<void>()
  model.say([...numbers(1, 80), { wait: cut.promise }, ...numbers(81, 200)])
  await page.locator('main [role="textbox"]').fill("数到两百")
  await page.keyboard.press("Enter")
  await answerIn(page).getByText("80，").waitFor()

  relay.cut()
  cut.resolve()
  await lost.waitFor()
  await page.locator('main [role="textbox"]').fill("断线时写的")
  await expect.poll(async () => (await client.session.status()).data).toEqual({})
  await client.session.update({ sessionID, title: "数完了" })
  const child = (await client.session.create({ parentID: sessionID, title: "子任务" })).data
  model.say({ call: "bash", with: { command: "ls 草稿", description: "列出" } }, "好")
  await client.session.promptAsync({ sessionID: child.id, parts: [{ type: "text", text: "看看" }] })
  await expect.poll(async () => (await client.permission.list()).data).toHaveLength(1)
  relay.mend()

  await lost.waitFor({ state: "detached" })
  await expect.poll(async () => (await answerIn(page).innerText()).trim()).toBe(numbers(1, 200).join(""))
  await page.locator('[data-component="titlebar-tab"]').getByText("数完了").waitFor()
  await page.getByText("ls 草稿").waitFor()
  await page.getByRole("button", { name: "允许一次" }).click()
  expect(await page.locator('main [role="textbox"]').innerText()).toBe("断线时写的")
  expect(desk.app.errors).toEqual([])
})

/** Adds the desk's own server to the list a second time, behind a relay. */
async function listBehindRelay({ page }: Desk) {
  const { url, ...credentials } = await ask(page, "awaitInitialization")
  const scope = Scope.makeUnsafe()
  onTestFinished(() => Effect.runPromise(Scope.close(scope, Exit.void)))
  const relay = await Effect.runPromise(startRelay(() => url).pipe(Scope.provide(scope)))
  const list = [{ type: "http", http: { url: relay.url, ...credentials } }]
  await ask(page, "storeChange", GLOBAL_STORAGE, "server", { base: "{}", next: JSON.stringify({ list }) })
  return relay
}
