// What one turn costs: its beginning, each of its steps, each of its words.

import { join } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { Effect } from "effect"
import { startServer } from "#test/server.ts"
import { type Said, startModel } from "#test/stand-in/model.ts"
import { cpuTimeOf, median, memoryOf, projectOf, type Side } from "./side.ts"

/** From the start of the process to the first request at the model, with a prompt as soon as the server is there. */
const cold = Effect.fnUntraced(function* (program: string, project: string) {
  const model = yield* startModel
  model.otherwise = () => "Hello."
  const start = performance.now()
  const server = yield* startServer({ program, project, model: model.url })
  yield* Effect.promise(async () => server.prompt(await server.session(), "Hello."))
  return { ms: model.requests[0]!.at - start, peak: memoryOf(server, "VmHWM") }
}, Effect.scoped)

export const coldTurn = (program: string, files = 1): Side =>
  Effect.map(projectOf(files), (project) => Effect.map(cold(program, project), ({ ms }) => ms))

export const memoryOfColdTurn = (program: string): Side =>
  Effect.map(projectOf(1), (project) => Effect.map(cold(program, project), ({ peak }) => peak))

export const memoryAtRest = (program: string): Side =>
  Effect.succeed(
    Effect.gen(function* () {
      const server = yield* startServer({ program, model: "http://127.0.0.1:9" })
      yield* Effect.promise(() => sleep(3000))
      return memoryOf(server, "VmRSS")
    }).pipe(Effect.scoped)
  )

const steps = 20

/** From the end of a reply that calls a tool to the next request, which has the result. */
export const toolStep = (program: string, call?: Said, files = 1): Side =>
  Effect.gen(function* () {
    const model = yield* startModel
    const project = yield* projectOf(files)
    const server = yield* startServer({ program, project, model: model.url })
    const reply = call ?? { call: "read", with: { filePath: join(project, "0/0.csv") } }
    return Effect.gen(function* () {
      const first = model.requests.length
      model.say(...Array.from({ length: steps }, () => reply), "Done.")
      const turn = server.session().then((session) => server.prompt(session, "Go on."))
      const times: Array<number> = []
      for (let step = first; step < first + steps; step++) {
        const { end: ending } = yield* model.request(step)
        yield* Effect.promise(() => ending)
        const end = performance.now()
        times.push((yield* model.request(step + 1)).at - end)
      }
      yield* Effect.promise(() => turn)
      return median(times)
    })
  })

const deltas = 20_000

/** The processor time for each piece of a long answer, which is stored and sent to a client. */
export const delta = (program: string): Side =>
  Effect.gen(function* () {
    const model = yield* startModel
    const server = yield* startServer({ program, model: model.url })
    const words = Array.from({ length: deltas }, (_, index) => `词${index % 10}, `)
    return Effect.promise(async () => {
      const session = await server.session()
      const events = server.events()
      await events.next()
      const reader = (async () => {
        for await (const { type } of events) if (type === "session.idle") break
      })()
      model.say(words)
      const before = cpuTimeOf(server)
      await server.prompt(session, "Tell me everything.")
      const used = cpuTimeOf(server) - before
      await reader
      return (used / deltas) * 1000
    })
  })
