import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import type { SessionStatus } from "#common/records/session.ts"
import { startServer, textOf } from "#test/server.ts"
import { startModel } from "#test/stand-in/model.ts"

/** What llama.cpp's server sends to all running answers when together they have filled their common context. */
const full = { event: { error: { code: 500, message: "Context size has been exceeded.", type: "server_error" } } }
const task = { call: "task", with: { description: "Count", prompt: "Count them", subagent_type: "general" } }

it.live("answers that broke off because they share a context are written again, one after the other", () =>
  Effect.gen(function* () {
    const model = yield* startModel
    const server = yield* startServer({ model: model.url })
    const hasBoth = Promise.withResolvers<void>()
    let open = 0
    let mostOpen = 0
    const statuses = () => server.request<Record<string, SessionStatus>>("GET", "/session/status")
    let shown = Promise.resolve({})
    model.otherwise = ({ body, end }) => {
      if (model.requests.length === 2) hasBoth.resolve()
      if (model.requests.length <= 2) return ["Half an ans", { wait: hasBoth.promise }, full]
      mostOpen = Math.max(mostOpen, ++open)
      void end.then(() => open--)
      if (model.requests.length === 3) shown = statuses()
      return [
        { wait: shown },
        { wait: 100 },
        ...(body.messages.at(-1).content === "Ask two" ? [task, task] : ["Nine herons."])
      ]
    }
    const ask = async (text: string) => textOf(await server.prompt(await server.session(), text))
    yield* Effect.promise(async () => {
      for (const answer of await Promise.all([ask("First"), ask("Second")])) assert.match(answer, /Nine herons\.$/)
      // A local model may read for minutes before it answers. Only the other conversation is waiting then.
      assert.sameMembers(
        Object.values<SessionStatus>(await shown).map(({ type }) => type),
        ["busy", "retry"]
      )
      // Subagents ask the model while the step that has called them goes on.
      assert.strictEqual(await ask("Ask two"), "Nine herons.")
    })
    assert.strictEqual(mostOpen, 1)

    model.forget()
    const mayAnswer = Promise.withResolvers<void>()
    model.otherwise = () => [{ wait: mayAnswer.promise }, "Nine herons."]
    const first = ask("First")
    yield* model.request(0)
    yield* Effect.promise(async () => {
      const session = await server.session()
      const isWaiting = async () => (await statuses())[session.id]?.type === "retry"
      const stopped = server.prompt(session, "Second")
      while (!(await isWaiting())) await new Promise((resolve) => setTimeout(resolve, 20))
      const third = ask("Third")
      await server.request("POST", `/session/${session.id}/abort`)
      await stopped
      assert.lengthOf(model.requests, 1)
      mayAnswer.resolve()
      assert.deepStrictEqual(await Promise.all([first, third]), ["Nine herons.", "Nine herons."])
    })
  })
)
