import { assert, it } from "vitest"
import { LLMEvent, visibleOutputTokens } from "#server/llm/event.ts"
import { responseOf } from "#server/llm/response.ts"

const signed = (signature: string) => ({ providerMetadata: { anthropic: { signature } } })

it("makes one part of each block, in the order in which they began", () => {
  const usage = { outputTokens: 100, reasoningTokens: 30 }
  const response = responseOf([
    LLMEvent.textEnd({ id: "unknown" }),
    LLMEvent.reasoningStart({ id: "a" }),
    LLMEvent.textDelta({ id: "a", text: "白" }),
    LLMEvent.reasoningDelta({ id: "a", text: "Hm.", ...signed("s1") }),
    LLMEvent.textDelta({ id: "a", text: "鹭" }),
    LLMEvent.reasoningEnd({ id: "a" }),
    LLMEvent.reasoningDelta({ id: "a", text: " So.", ...signed("early") }),
    LLMEvent.reasoningEnd({ id: "a", ...signed("s2") }),
    LLMEvent.toolCall({ id: "c1", name: "read", input: {} }),
    LLMEvent.stepFinish({ index: 0, reason: "tool-calls", usage }),
    LLMEvent.finish({ reason: "tool-calls" }),
    LLMEvent.providerError({ message: "Late" })
  ])
  assert.deepStrictEqual(response.message.content, [
    { type: "reasoning", text: "Hm.", ...signed("s1") },
    { type: "text", text: "白鹭" },
    { type: "reasoning", text: " So.", ...signed("s2") },
    { type: "tool-call", id: "c1", name: "read", input: {} }
  ])
  assert.deepInclude(response, { text: "白鹭", reasoning: "Hm. So.", finishReason: "tool-calls", usage })
  assert.strictEqual(visibleOutputTokens(usage), 70)
})

it('has the finish reason "error" when the provider reports an error', () => {
  assert.strictEqual(responseOf([LLMEvent.providerError({ message: "Full" })]).finishReason, "error")
})
