// Two servers on one data folder, and how each treats the other's unfinished answers.

import { once } from "node:events"
import { renameSync } from "node:fs"
import { dirname } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { vi } from "vitest"
import { startServer, textOf } from "#test/server.ts"
import { startModel } from "#test/stand-in/model.ts"

it.live(
  "a second server reads an unfinished answer without ending it, and ends it once the first server has died",
  () =>
    Effect.gen(function* () {
      const model = yield* startModel
      const first = yield* startServer({ model: model.url })
      const environment = { XDG_DATA_HOME: dirname(first.data) }
      const second = yield* startServer({ model: model.url, project: first.project, environment })
      const pause = Promise.withResolvers<void>()
      model.say(["让我", { wait: pause.promise }, "看看。", { call: "bash", with: { command: "sleep 20" } }])

      yield* Effect.promise(async () => {
        const session = await first.session()
        first.prompt(session, "run it").catch(() => {})
        const answer = async () => {
          const { info, parts } = (await second.messages(session)).at(-1)!
          assert(info.role === "assistant")
          return { info, text: textOf({ info, parts }), state: parts.find((part) => part.type === "tool")?.state }
        }
        await vi.waitFor(async () => assert.strictEqual((await answer()).text, "让我"), 60_000)
        pause.resolve()
        await vi.waitFor(async () => assert.strictEqual((await answer()).state?.status, "running"), 60_000)
        assert.notProperty((await answer()).info.time, "completed")

        const events = second.events()
        await events.next()
        first.process().kill("SIGKILL")
        await once(first.process(), "exit")
        const ended = await answer()
        assert.strictEqual(ended.info.error?.name, "MessageAbortedError")
        assert.property(ended.info.time, "completed")
        assert.include(ended.state, { status: "error", error: "Tool execution aborted" })
        for await (const { type } of events) if (type === "message.updated") break
        assert.deepStrictEqual(await answer(), ended)
      })
    })
)

it.live("conversations are still listed after their folder was deleted", () =>
  Effect.gen(function* () {
    const server = yield* startServer({ model: "http://127.0.0.1:1" })
    yield* Effect.promise(async () => {
      const session = await server.session()
      renameSync(server.project, `${server.project} 旧`)
      await server.crash()
      assert.deepStrictEqual(await server.request("GET", "/session"), [session])
    })
  })
)
