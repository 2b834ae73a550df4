// Conversations with a public page, on a fake share service.

import { setTimeout as sleep } from "node:timers/promises"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import type { Session } from "#common/records/session.ts"
import { startServer, textOf } from "#test/server.ts"
import { startModel } from "#test/stand-in/model.ts"
import { startShareService } from "#test/stand-in/share.ts"
import { failureOf, until } from "#test/with-session.ts"

const start = Effect.fnUntraced(function* (share: "manual" | "auto" | "disabled", environment = {}) {
  const model = yield* startModel
  const service = yield* startShareService
  const config = { share, enterprise: { url: service.url } }
  const server = yield* startServer({ model: model.url, config, environment })
  const texts = (id = "s1") =>
    [...(service.copies.get(id)?.values() ?? [])].flatMap(({ type, data }) =>
      type === "part" && data.type === "text" ? [data.text] : []
    )
  const get = ({ id }: Session) => server.request<Session>("GET", `/session/${id}`)
  return { model, service, server, texts, get }
})

it.live("keeps the page of a conversation up to date until it is withdrawn", () =>
  Effect.flatMap(start("manual"), ({ model, service, server, texts, get }) =>
    Effect.promise(async () => {
      model.say("苍鹭", "白鹭")
      const session = await server.session()
      const path = `/session/${session.id}/share`
      await server.prompt(session, "一种鸟")
      const shared = await server.request<Session>("POST", path)
      assert.deepStrictEqual(shared.share, { url: "https://share.test/s1" })
      assert.deepStrictEqual(texts(), ["一种鸟", "苍鹭"])
      assert.deepStrictEqual(await server.request("POST", path), shared)
      const model1 = service.copies.get("s1")!.get("model")!.data
      assert.deepInclude(model1, { id: "m1", providerID: "scripted" })
      assert.notProperty(model1, "options")

      await server.prompt(session, "另一种")
      const messages = await server.messages(session)
      await until(() => texts().join() === messages.map(textOf).join())

      // Several changes within a second are sent as one.
      const part = messages[3]!.parts.find(({ type }) => type === "text")!
      const partPath = `/session/${session.id}/message/${part.messageID}/part/${part.id}`
      await sleep(1500)
      service.requests.length = 0
      for (const text of ["1", "2", "3"]) await server.request("PATCH", partPath, { ...part, text })
      await until(() => texts()[3] === "3")
      assert.deepStrictEqual(service.requests, [{ method: "PATCH", keys: [part.id] }])

      // Changes and deletions that the service has missed are sent again later.
      service.state.isBroken = true
      await server.request("PATCH", partPath, { ...part, text: "missed" })
      await until(() => service.requests.length === 2)
      assert.match(await failureOf(server.request("DELETE", path)), /502.*ShareServiceError/)
      assert.deepStrictEqual((await get(session)).share, shared.share)
      service.state.isBroken = false
      await server.request("PATCH", `/session/${session.id}`, { title: "鸟" })
      await until(() => texts()[3] === "missed")
      await server.request("DELETE", partPath)
      await until(() => texts().length === 3)

      await server.crash()
      await server.request("DELETE", path)
      assert.deepStrictEqual([service.copies.size, "share" in (await get(session))], [0, false])
    })
  )
)

it.live(
  "with automatic sharing, every new conversation gets a page except those of subagents, and deleting it withdraws the page",
  () =>
    Effect.flatMap(start("auto"), ({ service, server, get }) =>
      Effect.promise(async () => {
        const session = await server.session()
        assert.notProperty(session, "share")
        await until(async () => (await get(session)).share)
        const child = await server.session({ parentID: session.id })
        await server.request("DELETE", `/session/${session.id}`)
        await until(() => service.copies.size === 0)
        assert.match(await failureOf(get(child)), /404/)
        assert.lengthOf(
          service.requests.filter(({ method }) => method === "POST"),
          1
        )
      })
    )
)

it.live("nothing is shared if the configuration disables it", () =>
  Effect.flatMap(start("disabled", { KESTRUNE_AUTO_SHARE: "1" }), ({ service, server }) =>
    Effect.promise(async () => {
      const { id } = await server.session()
      const refused = await failureOf(server.request("POST", `/session/${id}/share`))
      assert.match(refused, /400.*Sharing is disabled in configuration/)
      assert.deepStrictEqual(service.requests, [])
    })
  )
)
