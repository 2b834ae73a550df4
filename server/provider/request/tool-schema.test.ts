import { assert, describe, it } from "vitest"
import { fromCataloxModel } from "#server/provider/catalox/record.ts"
import { schema } from "#server/provider/request/tool-schema.ts"

const model = (npm: string, id: string) =>
  fromCataloxModel({ id: "p", name: "P", npm }, { id, name: id, limit: { context: 0, output: 0 } })
const texts = { type: "string" }

describe("OpenAI", () => {
  it.each([
    [
      { ...texts, const: "a" },
      { enum: ["a"], ...texts }
    ],
    [{ type: "integer", minimum: 0, title: "n" }, { type: "integer" }],
    [{ description: "anything" }, {}],
    [{ minimum: 1 }, { type: "number" }],
    [{ type: "object" }, { type: "object", properties: {} }],
    [{ prefixItems: [texts] }, { type: "array", items: texts }],
    [
      { anyOf: [{ type: "null" }, true], description: "d" },
      { description: "d", anyOf: [{ type: "null" }, texts] }
    ],
    [{ type: "date" }, {}],
    [{ type: ["string", "null"] }, { type: ["string", "null"] }],
    [
      { additionalProperties: { ...texts, maxLength: 3 }, required: ["a", 1] },
      { required: ["a"], additionalProperties: texts, type: "object", properties: {} }
    ]
  ])("converts %j to %j", (input, expected) => {
    assert.deepStrictEqual(schema(model("@ai-sdk/openai", "gpt-5"), input), expected)
  })
})

describe("Kimi", () => {
  it.each([
    [{ $ref: "#/a", description: "d" }, { $ref: "#/a" }],
    [{ items: [texts, { type: "number" }] }, { items: texts }],
    [{ items: [] }, { items: {} }]
  ])("converts %j to %j", (input, expected) => {
    assert.deepStrictEqual(schema(model("@ai-sdk/openai-compatible", "Kimi-K2"), input), expected)
  })
})

describe("Gemini", () => {
  it.each([
    [
      { enum: [1, 2], type: "integer" },
      { enum: ["1", "2"], ...texts }
    ],
    [{ type: ["string", "null"] }, { anyOf: [texts], nullable: true }],
    [{ type: ["null"] }, { type: "null" }],
    [{ type: "array" }, { type: "array", items: texts }],
    [
      { type: "array", items: { description: "x" } },
      { type: "array", items: { description: "x", ...texts } }
    ],
    [{ ...texts, properties: {}, required: [] }, texts],
    [{ properties: { type: texts, required: texts } }, { properties: { type: texts, required: texts } }],
    [
      { type: "object", properties: { a: texts }, required: ["a", "b"] },
      { type: "object", properties: { a: texts }, required: ["a"] }
    ]
  ])("converts %j to %j", (input, expected) => {
    assert.deepStrictEqual(schema(model("@ai-sdk/google", "gemini-3-pro"), input), expected)
  })
})

it("doesn't change the schema for other models", () => {
  const input = { type: "integer", minimum: 0, items: [texts] }
  assert.strictEqual(schema(model("@ai-sdk/anthropic", "claude-5"), input), input)
})
