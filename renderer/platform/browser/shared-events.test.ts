import { expect, test } from "vitest"
import { fetchEvents } from "#renderer/platform/browser/shared-events.ts"
import { startServer } from "#renderer/test/server.ts"

test("all tabs share one connection for a server's events, start with its first event, and abandon it when it is silent", async () => {
  const server = await startServer()
  const streams = async () => (await server.relay.requests()).filter(({ url }) => url === "/global/event")

  /** Opens a separate reader, as each tab does. */
  async function open() {
    const reader = (await fetchEvents(new Request(`${server.connection.http.url}/global/event`))).body!.getReader()
    const decoder = new TextDecoder()
    let text = ""
    async function until(words: string) {
      while (!text.includes(words)) text += decoder.decode((await reader.read()).value, { stream: true })
      return text
    }
    expect(await until("\n\n")).toMatch(/^data: .*"server.connected"/)
    return { until, cancel: () => reader.cancel() }
  }

  const first = await open()
  const second = await open()
  await server.client.session.create({ title: "第一章" })
  await Promise.all([first.until("第一章"), second.until("第一章")])
  expect(await streams()).toMatchObject([{ isOpen: true }])

  await server.relay.freeze()
  await first.cancel()
  const third = await open()
  await server.client.session.create({ title: "第二章" })
  await third.until("第二章")
  await second.cancel()
  await expect.poll(async () => (await streams()).map(({ isOpen }) => isOpen)).toEqual([false, true])
  await third.cancel()
  await expect.poll(async () => (await streams()).some(({ isOpen }) => isOpen)).toBe(false)
})
