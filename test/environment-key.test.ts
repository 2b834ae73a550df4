// A key in the environment belongs to one service. A gateway that needs no key never sees it.

import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import type { Session } from "#common/records/session.ts"
import { scratchFolder } from "#test/scratch.ts"
import { startServer, textOf } from "#test/server.ts"
import { startModel } from "#test/stand-in/model.ts"

const models = { m1: { id: "m1", name: "M", limit: { context: 200_000, output: 8000 }, tool_call: true } }
const openai = { id: "openai", name: "OpenAI", npm: "@ai-sdk/openai", env: ["OPENAI_API_KEY"], models }

const start = Effect.gen(function* () {
  const model = yield* startModel
  const options = { baseURL: model.url }
  const settings = {
    model: "openai/m1",
    provider: { openai: { options }, gateway: { npm: "@ai-sdk/openai-compatible", options, models: { m1: {} } } }
  }
  const catalogue = join(scratchFolder({ "catalogue.json": JSON.stringify({ openai }) }), "catalogue.json")
  const server = yield* startServer({
    model: model.url,
    config: settings,
    // The second runtime reads settings only from files.
    files: { "kestrune.json": JSON.stringify(settings) },
    environment: { OPENAI_API_KEY: "s3cr3t", KESTRUNE_MODELS_PATH: catalogue }
  })
  const sent = () => [...model.requests, ...model.titles, ...model.listRequests]
  return {
    model,
    server,
    assertNoKey: () => sent().forEach(({ headers }) => assert.notProperty(headers, "authorization"))
  }
})

it.live("a gateway answers without a key, also through the protocol that its refusal names", () =>
  Effect.flatMap(start, ({ model, server, assertNoKey }) =>
    Effect.promise(async () => {
      const ask = async (providerID: string) =>
        textOf(
          await server.request("POST", `/session/${(await server.session()).id}/message`, {
            model: { providerID, modelID: "m1" },
            parts: [{ type: "text", text: "在吗" }]
          })
        )
      model.say({ status: 400, body: { error: { message: "Tools are not supported. Use /v1/responses." } } }, "在")
      assert.strictEqual(await ask("gateway"), "在")
      assert.deepStrictEqual(
        model.requests.map(({ url }) => url),
        ["/v1/chat/completions", "/v1/responses"]
      )
      model.say("也在")
      assert.strictEqual(await ask("openai"), "也在")
      assertNoKey()

      model.say({ status: 401 })
      await ask("openai")
      const messages = await server.messages((await server.request<Session[]>("GET", "/session"))[0]!)
      assert.include(JSON.stringify(messages), "OPENAI_API_KEY is sent only to its own service")
    })
  )
)

it.live("the second runtime sends no key to a gateway either", () =>
  Effect.flatMap(start, ({ model, server, assertNoKey }) =>
    Effect.gen(function* () {
      yield* Effect.promise(async () => {
        const session = await server.sessionV2()
        await server.request("POST", `/api/session/${session.id}/prompt`, { text: "在吗" })
      })
      assert.strictEqual((yield* model.request(0)).url, "/v1/responses")
      assertNoKey()
    })
  )
)

it.live.each([
  ["by default", {}, false],
  ["through our own client", { KESTRUNE_EXPERIMENTAL_NATIVE_LLM: "1" }, false],
  ["if the settings name it too", {}, true]
] as const)("the key of a relay goes to the address beside it in the environment: %s", ([, flags, isInSettings]) =>
  Effect.gen(function* () {
    const model = yield* startModel
    const catalogue = join(scratchFolder({ "catalogue.json": JSON.stringify({ openai }) }), "catalogue.json")
    const environment = { OPENAI_API_KEY: "s3cr3t", OPENAI_BASE_URL: model.url, KESTRUNE_MODELS_PATH: catalogue }
    const config = {
      model: "openai/m1",
      ...(isInSettings && { provider: { openai: { options: { baseURL: model.url } } } })
    }
    const server = yield* startServer({ model: model.url, config, environment: { ...environment, ...flags } })
    model.say("在")
    assert.strictEqual(textOf(yield* Effect.promise(async () => server.prompt(await server.session(), "在吗"))), "在")
    assert.strictEqual(model.requests[0]!.headers.authorization, "Bearer s3cr3t")
  })
)
