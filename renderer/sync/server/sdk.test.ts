import { expect, onTestFinished, test, vi } from "vitest"
import { isTransient } from "#renderer/sync/read/retry.ts"
import type { QueuedEvent, ServerEvent } from "#renderer/sync/server/event/event.ts"
import { createLink } from "#renderer/sync/server/event/link.ts"
import { subscribe } from "#renderer/sync/server/event/subscription.ts"
import { createServerSdkContext } from "#renderer/sync/server/sdk.ts"
import { mountValue } from "#renderer/test/platform.tsx"
import { startServer, type TestServer } from "#renderer/test/server.ts"

async function connect(server: TestServer) {
  const { value: sdk, unmount } = await mountValue(() => createServerSdkContext(server.connection, "local"))
  const heard: { name: string; details: ServerEvent }[] = []
  sdk.event.listen((emission) => heard.push(emission))
  const count = (type: string) => heard.filter(({ details }) => details.type === type).length
  return { sdk, heard, count, unmount }
}

const openStreams = async (server: TestServer) =>
  (await server.relay.requests()).filter(({ url, isOpen }) => url.startsWith("/global/event") && isOpen).length

test("all events of an answer arrive, with a Chinese password and split packets", async () => {
  const server = await startServer({ password: "密" })
  const pieces = Array.from({ length: 60 }, (_, index) => `第${index}句。`)
  await server.model.say(pieces)
  await server.relay.split(50)
  const { sdk, heard, count } = await connect(server)
  await expect.poll(() => heard[0]).toMatchObject({ name: "global", details: { type: "server.connected" } })

  const api = sdk.createApi(server.directory)
  const model = { providerID: "scripted", modelID: "m1" }
  const { id: sessionID } = await api.session.create()
  sdk.lastSentModel.track(sessionID, "msg_1", "v1")
  await api.session.prompt({ sessionID, id: "msg_1", model, parts: [{ type: "text", text: "写六十句" }] })
  await expect.poll(() => count("session.idle")).toBe(1)

  let text = ""
  for (const { name, details } of heard) {
    if (details.type !== "message.part.delta") continue
    expect([name, details.properties.offset]).toEqual([server.directory, text.length])
    text += details.properties.delta
  }
  expect(text).toBe(pieces.join(""))
  expect(count("sync")).toBe(0)
  expect(sdk.lastSentModel.current()).toEqual(model)
  const sent = (await server.relay.requests()).filter(({ method }) => method !== "OPTIONS")
  expect(new Set(sent.map(({ authorization }) => authorization))).toEqual(new Set(["Basic a2VzdHJ1bmU65a+G"]))
})

test("while the server is down, calls fail at once, and its protocol is not guessed", async () => {
  const server = await startServer()
  await server.relay.cut()
  const { sdk, count } = await connect(server)
  await expect(sdk.api.session.list()).rejects.toThrow("no agent server answers")
  expect(sdk.protocolKind()).toBeUndefined()

  await server.relay.mend()
  await expect.poll(() => count("server.connected")).toBe(1)
  expect(await sdk.protocol).toBe("v1")
  expect((await sdk.api.session.list()).data).toEqual([])
})

test("events continue after a lost connection and after a crash, and stop with their reactive owner", async () => {
  const server = await startServer()
  const { count, unmount } = await connect(server)
  await expect.poll(() => count("server.connected")).toBe(1)
  await server.relay.cut()
  await server.relay.mend()
  await expect.poll(() => count("server.connected")).toBe(2)
  await server.crash()
  await expect.poll(() => count("server.connected")).toBe(3)
  await server.client.session.create()
  await expect.poll(() => count("session.created")).toBe(1)

  unmount()
  await expect.poll(() => openStreams(server)).toBe(0)
})

test("a silent connection is replaced by a new one, and the requests that hang with it are aborted", async () => {
  const server = await startServer()
  const lifetime = new AbortController()
  onTestFinished(() => lifetime.abort())
  const onEvent = vi.fn<(event: QueuedEvent) => void>()
  const { signal } = lifetime
  const link = createLink(server.connection.http.url, fetch, signal)
  void subscribe({ server: server.connection.http, fetch, link, protocol: "v1", onEvent, signal, silenceMs: 1500 })
  await expect.poll(() => onEvent).toHaveBeenCalled()
  const endless = await link.fetch(new Request(`${server.connection.http.url}/event`))
  const command = "sleep 60"
  const url = `${server.connection.http.url}/session/${(await server.client.session.create()).data.id}/shell`
  const body = JSON.stringify({ agent: "build", command })
  const turn = link.fetch(new Request(url, { method: "POST", body, headers: { "content-type": "application/json" } }))
  const hanging = Promise.all([endless.text().catch(isTransient), turn.catch(isTransient)])
  await server.relay.freeze()
  onEvent.mockClear()
  expect(await hanging).toEqual([true, true])
  await expect.poll(() => onEvent.mock.calls[0]?.[0].payload.type).toBe("server.connected")
  await expect.poll(() => openStreams(server)).toBe(1)
})
