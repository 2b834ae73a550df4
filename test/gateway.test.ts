// The desktop's plugin in the real server, with a cloud that has a model gateway.

import { setTimeout as sleep } from "node:timers/promises"
import { it } from "@effect/vitest"
import { Effect } from "effect"
import { expect } from "vitest"
import type { ProviderInfo } from "#common/records/provider.ts"
import { signedInClient } from "#test/cloud/client.ts"
import { openCloud } from "#test/cloud/cloud.ts"
import { startServer, textOf } from "#test/server.ts"
import { startModel } from "#test/stand-in/model.ts"

const soon = { timeout: 60_000 }

const start = Effect.gen(function* () {
  const model = yield* startModel
  const cloud = yield* Effect.acquireRelease(
    Effect.promise(() => openCloud()),
    (cloud) => Effect.promise(() => cloud[Symbol.asyncDispose]())
  )
  cloud.gateway.model = model.url
  const client = yield* Effect.promise(() => signedInClient(cloud))
  const server = yield* startServer({
    model: model.url,
    config: { plugin: [import.meta.resolve("#desktop/plugin/plugin.ts")], model: "quorvel/standard" },
    environment: { ...cloud.env, ...cloud.gatewayEnv, QUORVEL_AUTH_DIR: client.config.directory }
  })
  async function provider(headers = {}) {
    const response = await fetch(server.address("/provider"), { headers })
    const { all } = (await response.json()) as { all: ProviderInfo[] }
    return all.find(({ id }) => id === "quorvel")
  }
  return { model, cloud, client, server, provider, gateway: cloud.gatewayEnv.QUORVEL_MODEL_GATEWAY_URL }
})

it.live("the plugin offers the gateway's models, bills each turn with its subagents, and never repeats a call", () =>
  Effect.flatMap(start, ({ model, client, server, provider, gateway }) =>
    Effect.promise(async () => {
      expect(await provider({ "X-Quorvel-Model-Prices": "1" })).toMatchObject({
        options: {
          quorvelModelPrices: [
            { id: "standard", multiplier: "1" },
            { id: "expert", multiplier: "1.5", list: "3" }
          ]
        },
        models: {
          standard: { name: "标准", limit: { context: 128_000 }, capabilities: { input: { image: false } } },
          expert: {
            capabilities: { input: { image: true } },
            options: { quorvelPlan: { mode: "expert", multiplier: "3", visionLimit: { context: 64_000 } } }
          }
        }
      })

      const session = await server.session({ title: "引言" })
      const task = { description: "查文献", prompt: "查一下", subagent_type: "general" }
      model.say("你好", { call: "task", with: task }, "查到了", "写好了")
      expect(textOf(await server.prompt(session, "在吗"))).toBe("你好")
      expect(textOf(await server.prompt(session, "写引言"))).toBe("写好了")
      const asked = (await server.messages(session)).filter(({ info }) => info.role === "user")
      const turns = asked.map(({ info }) => ({ id: info.id, taskIDs: [] }))
      const bill = await client.sessionBilling(gateway, session.id, turns)
      expect(turns.map(({ id }) => bill.turns[id]?.coins)).toEqual(["0.1", "0.3"])
      expect(bill.total).toMatchObject({ coins: "0.4", incomplete: false })

      for (const [reply, told] of [
        [{ status: 503 }, "模型网关暂时不可用"],
        [{ status: 429 }, "模型入口限流"],
        [{ status: 413 }, "模型请求体过大"],
        [["写到一半", { wait: 50 }, { end: "cut" }], "Quorvel模型连接中断"],
        [["写到一半", { end: "early" }], "APIError"],
        [["写到一半", { error: "upstream timed out" }], "upstream timed out"]
      ] as const) {
        const before = model.requests.length
        model.say(reply)
        const { info } = await server.prompt(session, "继续")
        expect(JSON.stringify(info.role === "assistant" && info.error)).toContain(told)
        expect(model.requests.length, told).toBe(before + 1)
      }

      const switched = model.request(model.requests.length).pipe(
        Effect.flatMap(() => Effect.promise(() => client.logout())),
        Effect.runPromise
      )
      model.say([{ wait: switched }, "别人的回答"])
      const answer = await server.prompt(session, "再来")
      expect(textOf(answer)).toBe("")
      expect(JSON.stringify(answer.info)).toContain("账号已切换")
    })
  )
)

it.live("without the gateway, a start uses the models of the last one, but not those of another account", () =>
  Effect.flatMap(start, ({ cloud, client, server, provider }) =>
    Effect.promise(async () => {
      expect(await provider()).toBeDefined()
      cloud.answer("GET", "/gateway/models", () => new Response(null, { status: 502 }))
      await server.crash()
      expect(Object.keys((await provider())?.models ?? {})).toEqual(["standard", "expert"])

      await client.adopt({ account: "周", userID: "user-2", access: "other", refresh: "" })
      await server.request("POST", "/instance/dispose")
      expect(await provider()).toBeUndefined()
    })
  )
)

it.live("a project that opened while the gateway was away gets its models later, but not by ending a turn", () =>
  Effect.flatMap(start, ({ cloud, model, server, provider }) =>
    Effect.promise(async () => {
      const comeBack = cloud.answer("GET", "/gateway/models", () => new Response(null, { status: 502 }))
      expect(await provider()).toBeUndefined()

      const turn = Promise.withResolvers<void>()
      model.say([{ wait: turn.promise }, "写好了"])
      const session = await server.session({ title: "引言" })
      const answer = server.request("POST", `/session/${session.id}/message`, {
        model: { providerID: "scripted", modelID: "m1" },
        parts: [{ type: "text", text: "写引言" }]
      })
      await Effect.runPromise(model.request(0))
      const asked = cloud.seen("GET", "/gateway/models").length
      comeBack()
      await expect.poll(() => cloud.seen("GET", "/gateway/models").length, soon).toBeGreaterThan(asked)
      await sleep(300)
      turn.resolve()
      expect(JSON.stringify(await answer)).toContain("写好了")
      await expect.poll(provider, soon).toBeDefined()
    })
  )
)
