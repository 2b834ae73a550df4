// What it costs to hear one piece of an answer: through our own client, through the toolkit, and with bare hands.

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
import { limitedFetch } from "#server/provider/http.ts"
import { startModel } from "#test/stand-in/model.ts"

/** As fast as the line takes them, many in a packet; or as a model writes them, each in a packet of its own. */
const deltas = { burst: 20_000, trickle: 1000 }
type Pace = keyof typeof deltas

/** Reads one answer of the model that is named after the pace, and counts its pieces. */
type Reader = (baseURL: string, pace: Pace) => Promise<number>

/** The processor time of this process for each piece. The model speaks from another one. */
const heard =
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

export const throughClient = heard((baseURL, pace) =>
  LLM.stream(LLM.request({ model: openAICompatible.configure({ baseURL }).model(pace), prompt: "Go on." })).pipe(
    Stream.runFold(
      () => 0,
      (count, { type }) => (type === "text-delta" ? count + 1 : count)
    ),
    Effect.provide(LLMClient.layer),
    Effect.provideService(Fetch, limitedFetch({})),
    Effect.runPromise
  )
)

/** The provider's package alone, as the server calls it. */
export const throughToolkit = heard(async (baseURL, pace) => {
  const model = createOpenAICompatible({ name: "scripted", baseURL, fetch: limitedFetch({}) })(pace)
  const { stream } = await model.doStream({ prompt: [{ role: "user", content: [{ type: "text", text: "Go on." }] }] })
  let count = 0
  for await (const { type } of stream) if (type === "text-delta") count++
  return count
})

export const throughSplitter = heard(async (baseURL, pace) => {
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
  // The last one tells the end.
  return count - 1
})

const speak = Effect.gen(function* () {
  const model = yield* startModel
  model.otherwise = ({ body }) => {
    const words = Array.from({ length: deltas[body.model as Pace] }, (_, index) => `词${index % 10}, `)
    return body.model === "burst" ? words : words.flatMap((word) => [word, { wait: 1 }])
  }
  process.send?.(model.url)
  yield* Effect.promise(() => once(process, "disconnect"))
})

if (import.meta.main) await Effect.runPromise(Effect.scoped(speak))
