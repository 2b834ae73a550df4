/*
 * Follows one conversation through a cloud gateway whose model is the desk's scripted one, from
 * the choice of a model to the cost of its answers. The steps build on each other: the usage
 * reported with the first answer fills the context ring, compaction empties it again, and the last
 * message meets a revoked session.
 */
import { readFileSync } from "node:fs"
import { join } from "node:path"
import { expect, test } from "vitest"
import { openCloud } from "#test/cloud/cloud.ts"
import { openDesk } from "#test/desk.ts"

test("with a gateway the user sees prices, the balance, how full the context is and what an answer has cost", async () => {
  await using cloud = await openCloud()
  await using desk = await openDesk({ cloud, config: null, env: cloud.gatewayEnv })
  const { page } = desk
  const button = (name: string) => page.getByRole("button", { name })
  const text = (selector: string) => expect.poll(() => page.locator(selector).textContent())
  cloud.gateway.model = desk.model.url

  await button("标准").click()
  await page.getByText("1.5×").waitFor()
  await page.keyboard.press("Escape")

  // The ring counts both directions: 95,000 + 1,000 = 96,000 tokens, which is 75% of 128,000.
  desk.model.say(["引言已润色。", { usage: { input: 95_000, output: 1_000 } }])
  await desk.send("润色引言")
  // Expects one or two calls: the answer, and perhaps already the title.
  await text('[data-component="turn-billing"]').toMatch(/^0\.[12] 金币$/)

  const ring = button("上下文已用 75%")
  await ring.click()
  await text('[data-component="quota-popover"]').toMatch(/96,000 \/ 128,000.*金币余额150\.5免费 token250,000/)
  await button("查看明细").click()
  await page.getByRole("listitem").getByText("0.1 金币").first().waitFor()
  await button("整个账户").click()
  await page.getByText("论文评审").waitFor()
  await page.keyboard.press("Escape")
  // Closing the details has to give the focus back to the ring that opened them.
  await ring.and(page.locator(":focus")).waitFor()

  // After compaction only the summary fills the context: 1,280 of 128,000 tokens is 1%. Counting
  // the 96,000 read for it as well would give 76%.
  desk.model.say(["此前润色了引言。", { usage: { input: 96_000, output: 1_280 } }])
  await ring.click()
  await button("压缩对话").click()
  const [sessionID = ""] = Object.keys(cloud.gateway.calls)
  const parts = async () => (await desk.client.session.messages({ sessionID })).data.flatMap(({ parts }) => parts)
  await expect.poll(parts).toContainEqual(expect.objectContaining({ text: "此前润色了引言。" }))
  await button("上下文已用 1%").waitFor()

  // The service ends the session early. The app renews it and asks again.
  cloud.revoke(JSON.parse(readFileSync(join(desk.app.userData, "auth/session.json"), "utf8")).access)
  desk.model.say("结论也已润色。")
  await desk.send("润色结论")
  await page.getByText("结论也已润色。").waitFor()
  expect(desk.app.errors).toEqual([])
})
