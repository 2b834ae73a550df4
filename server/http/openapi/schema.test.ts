import { assert, it } from "@effect/vitest"
import { type JsonSchema, stableForm, withoutNull } from "#server/http/openapi/schema.ts"

const text = { type: "string" }
const count = { type: "integer" }
const none = { type: "null" }

it.each<[string, JsonSchema, JsonSchema]>([
  ["one type or null", { anyOf: [text, none], description: "gone" }, text],
  ["unions within unions", { oneOf: [{ anyOf: [text, none] }, count] }, { oneOf: [text, count] }],
  ["one constraint", { ...text, allOf: [{ description: "kept" }] }, { ...text, description: "kept" }],
  [
    "constraints on a type",
    { ...count, allOf: [{ minimum: 1 }, { maximum: 2 }] },
    { ...count, minimum: 1, maximum: 2 }
  ],
  ["constraints without one", { allOf: [{ anyOf: [text, none] }, count] }, { allOf: [text, count] }],
  ["a record without fields", { not: none }, { type: "object", properties: {} }],
  ["a list with a head", { prefixItems: [text], items: { anyOf: [text, none] } }, { items: text }],
  [
    "fields and values",
    { properties: { a: { anyOf: [text, none] } }, additionalProperties: { allOf: [count] } },
    { properties: { a: text }, additionalProperties: count }
  ]
])("strips %s", (_name, schema, expected) => assert.deepStrictEqual(withoutNull(schema), expected))

it("ignores descriptions when it compares schemas, but not a field named description", () => {
  const plain = stableForm({ type: "object", properties: { a: text } })
  assert.strictEqual(
    stableForm({ description: "A", properties: { a: { ...text, description: "B" } }, type: "object" }),
    plain
  )
  assert.notStrictEqual(stableForm({ type: "object", properties: { a: text, description: text } }), plain)
})
