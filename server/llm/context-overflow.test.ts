import { assert, it } from "vitest"
import { isContextOverflow } from "#server/llm/context-overflow.ts"

it.each([
  ["prompt is too long: 213462 tokens > 200000 maximum", true],
  ["This model's maximum context length is 131072 tokens. However, you requested 140000 tokens", true],
  ["The input token count (1200000) exceeds the maximum number of tokens allowed (1048576).", true],
  ["Range of input length should be [1, 129024]", true],
  ["Rate limit reached: too many tokens per minute", false],
  ["invalid api key", false]
])("%s: %s", (text, expected) => assert.strictEqual(isContextOverflow(text), expected))
