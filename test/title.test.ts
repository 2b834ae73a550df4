import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import type { Session } from "#common/records/session.ts"
import { startServer } from "#test/server.ts"
import { startModel } from "#test/stand-in/model.ts"
import { until } from "#test/with-session.ts"

it.live("a model is asked again for the title of a conversation, but not at every message", () =>
  Effect.gen(function* () {
    const model = yield* startModel
    model.otherwise = () => "好的"
    const server = yield* startServer({ model: model.url })
    yield* Effect.promise(async () => {
      const session = await server.session()
      model.title = { status: 400 }
      await server.prompt(session, "白鹭在哪里过冬？")
      await until(() => model.titles.length === 1)
      await server.request("POST", `/session/${session.id}/summarize`, { providerID: "scripted", modelID: "m1" })
      await until(() => model.titles.length === 2)
      model.title = "白鹭过冬"
      await server.prompt(session, "什么时候回来？")
      await until(async () => (await server.request<Session>("GET", `/session/${session.id}`)).title === "白鹭过冬")
      assert.include(JSON.stringify(model.titles[1]!.body.messages), "在哪里过冬")
      assert.notInclude(JSON.stringify(model.titles[2]!.body.messages), "system-reminder")

      model.forget()
      model.title = []
      const other = await server.session()
      for (const count of [1, 2, 3, 3, 3]) {
        await server.prompt(other, "有几只？")
        await until(() => model.titles.length === count)
      }
    })
  })
)
