// Our server, without the health route of the first generation, so that the page only uses the second one.

import { expect, test } from "vitest"
import { generateID } from "#common/identifier.ts"
import { snapshot } from "#renderer/kit/state.ts"
import { useServerSync } from "#renderer/sync/mirror/server-sync.tsx"
import { createTestPlatform, mountValue } from "#renderer/test/platform.tsx"
import { textPart, userMessage } from "#renderer/test/records.ts"
import { startServer, type TestServer } from "#renderer/test/server.ts"
import { textsOf } from "#renderer/test/session-store.ts"
import { connectedTo } from "#renderer/test/sync.tsx"

async function openPage(server: TestServer) {
  const platform = createTestPlatform({
    fetch(input, init) {
      const request = new Request(input, init)
      const { pathname } = new URL(request.url)
      // Only the two health routes are answered here. All other requests reach the started server.
      if (pathname === "/global/health") return Promise.resolve(new Response(null, { status: 404 }))
      return pathname === "/api/health" ? Promise.resolve(Response.json({ healthy: true, pid: 1 })) : fetch(request)
    }
  })
  const { value } = await mountValue(() => useServerSync()(), { wrapper: connectedTo(server), platform })
  return value.session
}

test("a conversation is the same from events and after a reload, and a sent prompt is shown once", async () => {
  const server = await startServer()
  const api = server.client.v2.session
  // The second generation only reads settings from files.
  const { provider, model, permission } = (await server.client.config.get()).data
  await server.client.global.config.update({ config: { provider, model, permission } })
  const { id: sessionID } = (await api.create({ title: "引言", location: { directory: server.directory } })).data.data
  // The first answer ends in a tool call, so the model is asked again and the second entry becomes
  // a message of its own.
  await server.model.say([{ thinking: "想" }, "初稿", { call: "shell", with: { command: "echo 一" } }], "第一句")
  await api.prompt({ sessionID, text: "写" })

  const store = await openPage(server)
  store.pin(sessionID)
  const texts = () => textsOf(store, sessionID)
  // Polls because the answer may still be running. All three messages are expected although the
  // limit is one.
  await expect
    .poll(() => store.sync(sessionID, { force: true, messageLimit: 1 }).then(texts))
    .toEqual(["写", "想|初稿|", "第一句"])

  // The page's own message and the sent prompt share this id, so the server's version replaces the
  // first. The part `prt_1` has an id that the server doesn't use, and the text would be shown
  // twice if it stayed.
  const messageID = generateID("message")
  const message = userMessage(messageID, Date.now(), sessionID)
  store.optimistic.add({ sessionID, message, parts: [{ ...textPart("prt_1", messageID, "改"), sessionID }] })
  // The gate holds the answer after its first piece, so that the next checks see a half-finished
  // text.
  await server.model.say(["第", { gate: "end" }, "二句"])
  await api.prompt({ sessionID, id: messageID, text: "改" })
  await expect.poll(() => texts()?.slice(3)).toEqual(["改", "第"])
  expect(store.data.session_working(sessionID)).toBe(true)
  // The response contains text that the page already has.
  await store.sync(sessionID, { force: true })
  // Applying the first piece again on top of the response would show it twice, and trusting an
  // older response could lose it.
  expect(texts()?.slice(3)).toEqual(["改", "第"])

  await server.model.open("end")
  await expect.poll(() => store.data.session_working(sessionID)).toBe(false)
  await api.rename({ sessionID, title: "结论" })
  await expect.poll(() => store.get(sessionID)?.title).toBe("结论")
  // Taken before the eviction, from state that events have built. The comparison at the end covers
  // ids and times too, so both ways of loading must convert alike.
  const live = snapshot([store.data.message[sessionID], store.data.part])
  expect(texts()).toEqual(["写", "想|初稿|", "第一句", "改", "第二句"])
  store.evict(sessionID)
  await store.sync(sessionID)
  expect(snapshot([store.data.message[sessionID], store.data.part])).toEqual(live)
})
