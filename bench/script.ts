// Scripts of code mode: the time that one adds to a tool call, and how it affects the server's other answers.

import { createRequire } from "node:module"
import { Effect } from "effect"
import type { Row, Side } from "#bench/side.ts"
import { toolStep } from "#bench/turn.ts"
import { startServer } from "#test/server.ts"
import { type Reply, startModel } from "#test/stand-in/model.ts"

const command = [process.execPath, createRequire(import.meta.url).resolve("#test/stand-in/mcp-local.ts"), "plain"]
const options = {
  config: { mcp: { t: { type: "local", command, timeout: 60_000 } } },
  environment: { KESTRUNE_EXPERIMENTAL_CODE_MODE: "1", KESTRUNE_EXPERIMENTAL_CODE_MODE_TIMEOUT_MS: "1000" }
} as const

/** A real model takes some time, during which the process of the next script starts. */
const afterThinking = (call: string, args: object): Reply => [{ wait: 500 }, { call, with: args }]
const script = (code: string) => afterThinking("execute", { code })

/** The slowest answer that a client gets from the server during a turn. */
const slowestAnswer = (server: string, reply: Reply): Side =>
  Effect.gen(function* () {
    const model = yield* startModel
    const running = yield* startServer({ program: server, model: model.url, ...options })
    return Effect.promise(async () => {
      model.say(reply, "Done.")
      let isOver = false
      const turn = running.prompt(await running.session(), "Go on.").finally(() => (isOver = true))
      let slowest = 0
      while (!isOver) {
        const asked = performance.now()
        await running.request("GET", "/global/health")
        slowest = Math.max(slowest, performance.now() - asked)
      }
      await turn
      return slowest
    })
  })

export const scriptRows = (server: string): readonly Row[] => [
  {
    work: "script that calls a tool: step",
    unit: "ms",
    ours: toolStep(server, { ...options, call: (step) => script(`return await tools.t.echo({ step: ${step} })`) }),
    beside: toolStep(server, { ...options, call: (step) => afterThinking("t_echo", { step }) }),
    referenceName: "the tool itself",
    runs: 3
  },
  {
    work: "slowest answer while a script spins",
    unit: "ms",
    ours: slowestAnswer(server, script("while (true) {}")),
    beside: slowestAnswer(server, [{ wait: 1500 }, "Done."]),
    referenceName: "while nothing runs"
  }
]
