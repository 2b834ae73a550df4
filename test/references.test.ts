import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import type { ReferenceInfo } from "#common/records/v2/reference.ts"
import { startServer } from "#test/server.ts"
import { startModel } from "#test/stand-in/model.ts"

it.live("the model is told of reference folders that have a description", () =>
  Effect.gen(function* () {
    const model = yield* startModel
    const references = { 旧稿: { path: "../旧稿", description: "Earlier drafts" }, plain: "./plain" }
    const server = yield* startServer({
      model: model.url,
      files: { "kestrune.json": JSON.stringify({ references }) }
    })
    model.say("好")
    yield* Effect.promise(async () => {
      await server.prompt(await server.session(), "go")
      const system = JSON.stringify(model.requests[0]?.body.messages)
      assert.include(system, "<name>旧稿</name>")
      assert.include(system, `<path>${join(server.project, "../旧稿")}</path>`)
      assert.notInclude(system, "<name>plain</name>")

      const path = `/api/reference?location[directory]=${encodeURIComponent(server.project)}`
      const { data } = await server.request<{ data: readonly ReferenceInfo[] }>("GET", path)
      assert.deepStrictEqual(
        data.map(({ name }) => name),
        ["旧稿", "plain"]
      )
    })
  })
)
