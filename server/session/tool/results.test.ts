import { assert, it } from "@effect/vitest"
import { Effect, Stream } from "effect"
import type { LLMEvent } from "#server/llm/event.ts"
import { withToolResults } from "#server/session/tool/results.ts"

it.live("a tool starts only after the consumer has handled its call, even if the whole answer arrives at once", () =>
  Effect.gen(function* () {
    const order: string[] = []
    const read = { description: "", inputSchema: {}, execute: async () => order.push("begun") }
    const answer = Stream.fromArray<LLMEvent>([
      { type: "tool-input-start", id: "c", name: "read" },
      { type: "tool-call", id: "c", name: "read", input: { path: "论文.md" } }
    ])
    const events = withToolResults(answer, { read }, { callsComeLast: false })
    yield* Stream.runForEach(events, ({ type }) =>
      Effect.delay(
        Effect.sync(() => order.push(type)),
        1
      )
    )
    assert.deepStrictEqual(order, ["tool-input-start", "tool-call", "begun", "tool-result"])
  })
)
