// Shows a whole turn in the terminal, with the real server and the scripted model, while it streams.

import { stdout } from "node:process"
import { NodeRuntime } from "@effect/platform-node"
import { Effect, Runtime } from "effect"
import { openScriptedModel } from "#scripts/demo/model.ts"
import type { Sample } from "#scripts/demo/sample/sample.ts"
import { INTERRUPTED } from "#scripts/run.ts"
import { startServer } from "#test/server.ts"
import { say } from "../texts.mjs"

export async function showTurn(sample: Sample) {
  const model = await openScriptedModel(sample)
  model.speech.slow = true
  const turn = Effect.gen(function* () {
    const server = yield* startServer({ model: model.url, files: sample.files })
    yield* Effect.promise(async () => {
      const session = await server.session()
      const events = server.events()
      await events.next()
      const [question] = sample.opening
      console.log(`${say("you")}${question}\n`)
      const listen = async () => {
        for await (const event of events) {
          if (event.type === "session.idle") break
          printEvent(event.type, event.properties as any)
        }
      }
      await Promise.all([server.prompt(session, question), listen()])
      console.log()
    })
  })
  let interrupted = false
  const interrupt = () => void (interrupted = true)
  process.once("SIGINT", interrupt).once("SIGTERM", interrupt)
  // Ctrl+C interrupts the turn too, which removes the folder of the server. As it also ends the server, the turn may have
  // failed before.
  NodeRuntime.runMain(Effect.ensuring(Effect.scoped(turn), Effect.promise(model.close)), {
    teardown: (exit, onExit) => (interrupted ? onExit(INTERRUPTED) : Runtime.defaultTeardown(exit, onExit))
  })
}

let lineIsOpen = false

function printEvent(type: string, { delta, part }: any) {
  if (type === "message.part.delta") {
    stdout.write(lineIsOpen ? delta : say("agent") + delta)
    lineIsOpen = true
  }
  if (type === "message.part.updated" && part.type === "tool" && part.state.status === "completed") {
    stdout.write(`${lineIsOpen ? "\n" : ""}       [${part.tool}: ${part.state.title}]\n`)
    lineIsOpen = false
  }
}
