// The cost of receiving one delta of an answer: with our own model client, with the toolkit's, and with a plain parser.

import { fork } from "node:child_process"
import { once } from "node:events"
import { type IncomingMessage, request } from "node:http"
import { createOpenAICompatible } from "@ai-sdk/openai-compatible"
import { Effect, Stream } from "effect"
import type { Side } from "#bench/side.ts"
import { LLMClient } from "#server/llm/client.ts"
import { openAICompatible } from "#server/llm/facade/openai-compatible.ts"
import { LLM } from "#server/llm/llm.ts"
import { Fetch } from "#server/llm/transport/call.ts"
import { fetchWithTimeouts } from "#server/provider/request/http.ts"
import { startModel } from "#test/stand-in/model.ts"

/**
 * How the deltas are sent. "burst" sends many in a packet, "trickle" each in its own packet, as a model generates them.
 */
const deltas = { burst: 20_000, trickle: 1000 }
type Pace = keyof typeof deltas

/** Reads one answer, and returns the number of its deltas. The name of the model is the pace. */
type Reader = (baseURL: string, pace: Pace) => Promise<number>

/** The processor time of this process for each delta. The scripted model runs in another process. */
const measureReader =
  (read: Reader) =>
  (pace: Pace): Side =>
    Effect.gen(function* () {
      const model = yield* Effect.acquireRelease(
        Effect.sync(() => fork(import.meta.filename)),
        (model) => Effect.sync(() => model.kill())
      )
      const [baseURL] = yield* Effect.promise(() => once(model, "message"))
      return Effect.promise(async () => {
        const before = process.cpuUsage()
        const count = await read(baseURL, pace)
        const { user, system } = process.cpuUsage(before)
        if (count !== deltas[pace]) throw new Error(`${count} pieces were heard of ${deltas[pace]}`)
        return (user + system) / count
      })
    })

export const throughClient = measureReader((baseURL, pace) =>
  LLM.stream(LLM.request({ model: openAICompatible.configure({ baseURL }).model(pace), prompt: "Go on." })).pipe(
    Stream.runFold(
      () => 0,
      (count, { type }) => (type === "text-delta" ? count + 1 : count)
    ),
    Effect.provide(LLMClient.layer),
    Effect.provideService(Fetch, fetchWithTimeouts({})),
    Effect.runPromise
  )
)

/** The provider's package alone, called as the server does. */
export const throughToolkit = measureReader(async (baseURL, pace) => {
  const model = createOpenAICompatible({ name: "scripted", baseURL, fetch: fetchWithTimeouts({}) })(pace)
  const { stream } = await model.doStream({ prompt: [{ role: "user", content: [{ type: "text", text: "Go on." }] }] })
  let count = 0
  for await (const { type } of stream) if (type === "text-delta") count++
  return count
})

export const throughSplitter = measureReader(async (baseURL, pace) => {
  const asked = request(`${baseURL}/chat/completions`, { method: "POST" }).end(JSON.stringify({ model: pace }))
  const response: IncomingMessage = (await once(asked, "response"))[0]
  let begun = ""
  let count = 0
  response.setEncoding("utf8").on("data", (text: string) => {
    const lines = (begun + text).split("\n")
    begun = lines.pop()!
    for (const line of lines) if (line.startsWith("data: {")) count++
  })
  await once(response, "end")
  // The last event is the end mark.
  return count - 1
})

const serveModel = Effect.gen(function* () {
  const model = yield* startModel
  model.otherwise = ({ body }) => {
    const words = Array.from({ length: deltas[body.model as Pace] }, (_, index) => `词${index % 10}, `)
    return body.model === "burst" ? words : words.flatMap((word) => [word, { wait: 1 }])
  }
  process.send?.(model.url)
  yield* Effect.promise(() => once(process, "disconnect"))
})

if (import.meta.main) await Effect.runPromise(Effect.scoped(serveModel))
