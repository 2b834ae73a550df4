import { writeFileSync } from "node:fs"
import { join } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { startServer, textOf } from "#test/server.ts"
import { startModel } from "#test/stand-in/model.ts"

it.live("a running command and an answer survive when the machine sleeps", () =>
  Effect.gen(function* () {
    const model = yield* startModel
    const limitMs = 4000
    const settings = { provider: { scripted: { options: { chunkTimeout: limitMs } } } }
    const server = yield* startServer({ model: model.url, files: { "kestrune.json": JSON.stringify(settings) } })
    yield* Effect.promise(async () => {
      const events = server.events()
      const heard = async (word: string) => {
        while (!JSON.stringify((await events.next()).value).includes(word)) continue
      }
      await events.next()

      const command = "seq 3; until [ -e awake ]; do sleep 0.05; done; echo done"
      model.say({ call: "bash", with: { command, timeout: limitMs } })
      const working = await server.session()
      const worked = server.prompt(working, "run it")
      await heard("1\\n2\\n3")
      const slept = Promise.withResolvers<void>()
      model.say(["Good ", { wait: slept.promise }, "morning."], "It is done.")
      const told = server.prompt(await server.session(), "tell me")
      await heard("Good")

      server.process().kill("SIGSTOP")
      slept.resolve()
      await sleep(limitMs + 500)
      server.process().kill("SIGCONT")

      assert.strictEqual(textOf(await told), "Good morning.")
      writeFileSync(join(server.project, "awake"), "")
      assert.strictEqual(textOf(await worked), "It is done.")
      const call = (await server.messages(working)).flatMap(({ parts }) => parts).find(({ type }) => type === "tool")
      assert.nestedPropertyVal(call, "state.output", "1\n2\n3\ndone\n")
    })
  })
)
