import { assert, it } from "vitest"
import { makeThinkTagParser } from "#server/llm/protocol/think-tag-parser.ts"

it.each([
  ["\n<think>\n先数 a<b</think>\n\n四只。", "\n先数 a<b", "四只。"],
  ["<think></think>四只。", "", "四只。"],
  ["<think>没有说完", "没有说完", ""],
  ["<thin", "", "<thin"],
  ["  标签 <think>x</think> 的意思", "", "  标签 <think>x</think> 的意思"]
])("separates the reasoning at the beginning of %j, however it is split", (answer, reasoning, text) => {
  for (const length of [1, 3, 8, answer.length]) {
    const split = makeThinkTagParser()
    const pieces = answer.match(new RegExp(`.{1,${length}}`, "gsu")) ?? []
    const words = pieces.map((piece, index) => split(piece, index === pieces.length - 1))
    assert.deepStrictEqual(
      [words.map((word) => word.reasoning).join(""), words.map((word) => word.text).join("")],
      [reasoning, text]
    )
  }
})
