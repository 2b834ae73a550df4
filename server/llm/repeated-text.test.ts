import { assert, it } from "@effect/vitest"
import { Effect, Stream } from "effect"
import type { LLMEvent } from "#server/llm/event.ts"
import { stopRepeatedText } from "#server/llm/repeated-text.ts"

/** How many characters of a text arrive, in pieces of the given kind. */
function heardOf(text: string, type: "text-delta" | "reasoning-delta" = "text-delta") {
  const pieces = text.match(/[^]{1,7}/g)!.map((text): LLMEvent => ({ type, id: "t", text }))
  let heard = 0
  const events = Stream.runForEach(stopRepeatedText(Stream.fromArray(pieces)), () => Effect.sync(() => (heard += 7)))
  return Effect.map(Effect.exit(events), () => Math.min(heard, text.length))
}

const rows = (count: number, row: (index: number) => string) =>
  Array.from({ length: count }, (_, n) => row(n)).join("\n")

it.effect.each<[what: string, text: string]>([
  ["a sentence", "让我们再看一遍结果，然后从头开始。".repeat(2000)],
  [
    "a paragraph, after a good beginning",
    rows(90, (n) => `第${n}节。`) + `${rows(40, (n) => `Step ${n}.`)}\n`.repeat(90)
  ],
  ["one word", "哈哈".repeat(20_000)]
])("stops a model that repeats %s", ([, text]) =>
  Effect.gen(function* () {
    assert.isBelow(yield* heardOf(text), 17_000)
    assert.isBelow(yield* heardOf(text, "reasoning-delta"), 17_000)
  })
)

it.effect.each<[what: string, text: string]>([
  ["a table whose rows differ in a number", rows(400, (n) => `${n} & 0.00 & 0.00 & 0.00 \\\\ \\hline`)],
  ["a greeting that the user wants a thousand times", "你好，".repeat(1000)],
  ["an empty table", rows(500, () => "|      |      |      |")],
  ["a matrix with ones in its diagonal", rows(90, (n) => `${"0 & ".repeat(n)}1${" & 0".repeat(89 - n)} \\\\`)],
  ["a long passage that is quoted five times", rows(60, (n) => `Sentence ${n} of the abstract.`).repeat(5)]
])("lets a model write %s", ([, text]) => Effect.map(heardOf(text), (heard) => assert.strictEqual(heard, text.length)))
