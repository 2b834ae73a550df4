/*
 * Closes a server after 50 ms, while one answer is due at 100 ms and another never comes. The
 * first request must still get its text, and the second must fail when its connection is cut.
 */
import { setTimeout as wait } from "node:timers/promises"
import { expect, test } from "vitest"
import { listenOnLoopback } from "#desktop/local/http/server.ts"

test("a server that closes answers running requests, but doesn't wait for one that hangs", async () => {
  const { url, close } = await listenOnLoopback(0, async ({ url }, response) => {
    if (url === "/hangs") return
    await wait(100)
    response.end("saved")
  })
  const answers = Promise.allSettled(
    ["/saves", "/hangs"].map((path) => fetch(url + path).then((reply) => reply.text()))
  )
  await wait(50)
  await close()
  expect(await answers).toMatchObject([{ value: "saved" }, { status: "rejected" }])
})
