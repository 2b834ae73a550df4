// The costs of a turn: of its start, of each step, and of each delta.

import { rmSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { DatabaseSync } from "node:sqlite"
import { setTimeout as sleep } from "node:timers/promises"
import { Effect } from "effect"
import { cpuTimeOf, median, memoryOf, projectOf, type Side } from "#bench/side.ts"
import type { ConfigInfo } from "#common/records/config/config.ts"
import type { SessionInfoV2 } from "#common/records/v2/session.ts"
import { scriptedConfig, startServer, type TestServer } from "#test/server.ts"
import { type Reply, type ScriptedModel, startModel } from "#test/stand-in/model.ts"

/**
 * The time from the start of the process to the first request at the model. The prompt is sent as soon as the server is
 * ready.
 */
const measureColdTurn = Effect.fnUntraced(function* (program: string, project: string) {
  const model = yield* startModel
  model.otherwise = () => "Hello."
  const start = performance.now()
  const server = yield* startServer({ program, project, model: model.url })
  yield* Effect.promise(async () => server.prompt(await server.session(), "Hello."))
  return { ms: model.requests[0]!.at - start, peak: memoryOf(server, "VmHWM") }
}, Effect.scoped)

export const coldTurn = (program: string, files = 1): Side =>
  Effect.map(projectOf(files), (project) => Effect.map(measureColdTurn(program, project), ({ ms }) => ms))

export const memoryOfColdTurn = (program: string): Side =>
  Effect.map(projectOf(1), (project) => Effect.map(measureColdTurn(program, project), ({ peak }) => peak))

export const memoryAtRest = (program: string): Side =>
  Effect.succeed(
    Effect.gen(function* () {
      const server = yield* startServer({ program, model: "http://127.0.0.1:9" })
      yield* Effect.promise(() => sleep(3000))
      return memoryOf(server, "VmRSS")
    }).pipe(Effect.scoped)
  )

/** The call of a step, counted from 0. Each has to differ: the server asks the user about a model that repeats itself. */
export type CallOfStep = (step: number) => Reply

/** Measures each step: from the end of a reply that calls a tool to the next request, which contains the result. */
export const measureSteps = Effect.fnUntraced(function* (
  server: TestServer,
  model: ScriptedModel,
  call: CallOfStep,
  count: number,
  takeTurn = async () => void (await server.prompt(await server.session(), "Go on."))
) {
  const first = model.requests.length
  model.say(...Array.from({ length: count }, (_, step) => call(step)), "Done.")
  const measureStep = Effect.fnUntraced(function* (step: number) {
    const { end: ending } = yield* model.request(step)
    yield* Effect.promise(() => ending)
    const end = performance.now()
    return (yield* model.request(step + 1)).at - end
  })
  const steps = Array.from({ length: count }, (_, step) => measureStep(first + step))
  const [times] = yield* Effect.all([Effect.all(steps), Effect.promise(takeTurn)], { concurrency: 2 })
  return times
})

/** The smallest project has a file for each step. */
const FILES = 100
const fileOf = (step: number) => `0/${step + 1}.txt`
const readIn =
  (project: string): CallOfStep =>
  (step) => ({ call: "read", with: { filePath: join(project, fileOf(step)) } })
export const cat: CallOfStep = (step) => ({ call: "bash", with: { command: `cat ${fileOf(step)}` } })
/** Unlike a plain `cat`, this command could change any file. */
export const shell: CallOfStep = (step) => ({ call: "bash", with: { command: `sh -c 'cat ${fileOf(step)}'` } })

interface StepOptions {
  readonly call?: CallOfStep
  readonly files?: number
  readonly config?: ConfigInfo
  readonly environment?: Readonly<Record<string, string>>
}

/** A step of a server that has been working for a while. */
export const toolStep = (program: string, { call, files = FILES, ...options }: StepOptions = {}): Side =>
  Effect.gen(function* () {
    const model = yield* startModel
    const project = yield* projectOf(files)
    const server = yield* startServer({ program, project, ...options, model: model.url })
    return Effect.map(measureSteps(server, model, call ?? readIn(project), 20), median)
  })

/** The same in the second runtime, which reads its settings only from files. */
export const secondToolStep = (program: string): Side =>
  Effect.gen(function* () {
    const model = yield* startModel
    const project = yield* projectOf(FILES)
    writeFileSync(join(project, "kestrune.json"), JSON.stringify(scriptedConfig(model.url)))
    const server = yield* startServer({ program, project, model: model.url })
    const location = `location%5Bdirectory%5D=${encodeURIComponent(project)}`
    const takeTurn = async () => {
      const { data } = await server.request<{ data: SessionInfoV2 }>("POST", `/api/session?${location}`, {})
      await server.request("POST", `/api/session/${data.id}/prompt`, { text: "Go on." })
    }
    const call: CallOfStep = (step) => ({ call: "read", with: { path: fileOf(step) } })
    return Effect.map(measureSteps(server, model, call, 20, takeTurn), median)
  })

/** The first ten steps of a new process: the time of one step, or the peak memory or processor time of all. */
export const firstSteps = (program: string, figure: "step" | "peak" | "cpu", call?: CallOfStep): Side =>
  Effect.map(projectOf(FILES), (project) =>
    Effect.gen(function* () {
      const model = yield* startModel
      const server = yield* startServer({ program, project, model: model.url })
      const times = yield* measureSteps(server, model, call ?? readIn(project), 10)
      // Background work, such as compiling code, may still use the processor.
      if (figure !== "step") yield* Effect.sleep("2 seconds")
      return { step: median(times), peak: memoryOf(server, "VmHWM"), cpu: cpuTimeOf(server) }[figure]
    }).pipe(Effect.scoped)
  )

/** The size of the events that a turn stores which creates a table of 900 kB and then changes a text at every step. */
export const eventsOfTurn = (program: string, steps: number): Side =>
  Effect.gen(function* () {
    const model = yield* startModel
    const server = yield* startServer({ program, model: model.url })
    const table = { call: "bash", with: { command: "seq -f '%.0f,苍鹭,在洞庭湖越冬,0.84147098' 1 20000 > 数据.csv" } }
    const edits = Array.from({ length: steps - 1 }, (_, step) => ({
      call: "bash",
      with: { command: `echo ${step} >> 论文.md` }
    }))
    return Effect.promise(async () => {
      rmSync(join(server.project, "数据.csv"), { force: true })
      const session = await server.session()
      model.say(table, ...edits, "Done.")
      await server.prompt(session, "Go on.")
      const db = new DatabaseSync(join(server.data, "kestrune.db"), { readOnly: true })
      const stored = db.prepare("SELECT sum(octet_length(data)) AS bytes FROM event WHERE aggregate_id = ?")
      const bytes = Number(stored.get(session.id)!["bytes"])
      db.close()
      return bytes / 1024 / 1024
    })
  })

const deltaCount = 20_000

/** The processor time for each delta of a long answer, which is stored and sent to a client. */
async function measureDelta(server: TestServer, model: ScriptedModel) {
  const session = await server.session()
  const events = server.events()
  await events.next()
  const reader = (async () => {
    for await (const { type } of events) if (type === "session.idle") break
  })()
  model.say(Array.from({ length: deltaCount }, (_, index) => `词${index}, `))
  const before = cpuTimeOf(server)
  await server.prompt(session, "Tell me everything.")
  const used = cpuTimeOf(server) - before
  await reader
  return (used / deltaCount) * 1000
}

export const delta = (program: string): Side =>
  Effect.gen(function* () {
    const model = yield* startModel
    const server = yield* startServer({ program, model: model.url })
    return Effect.promise(() => measureDelta(server, model))
  })

/** The same for the first answer of a new process, whose code isn't optimised yet. */
export const firstDelta = (program: string, figure: "cpu" | "peak"): Side =>
  Effect.succeed(
    Effect.gen(function* () {
      const model = yield* startModel
      const server = yield* startServer({ program, model: model.url })
      const cpu = yield* Effect.promise(() => measureDelta(server, model))
      return { cpu, peak: memoryOf(server, "VmHWM") }[figure]
    }).pipe(Effect.scoped)
  )
