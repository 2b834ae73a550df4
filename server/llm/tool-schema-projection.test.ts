/*
 * Runs each projection on a small schema and compares the whole result with `deepStrictEqual`, so
 * a dropped keyword that lingers as an `undefined` member fails too. The family dialects are
 * reached through `modelCompatibility`, as a caller would, while the protocol projections are
 * called directly.
 */
import { assert, it } from "vitest"
import { ToolSchemaProjection } from "#server/llm/tool-schema-projection.ts"

const { modelCompatibility, projectNode, removeNullSchemas, openAI } = ToolSchemaProjection
const gemini = (schema: object) => modelCompatibility({ ...schema }, "gemini")
const moonshot = (schema: object) => modelCompatibility({ ...schema }, "moonshot")
const text = { type: "string" }
/**
 * A `properties` map rather than a schema: several rows use it to tell a property that is declared
 * from one that is only listed in `required`.
 */
const a = { a: text }

// The parameter is `any` because some projections take a record and others take `unknown`. In the
// row that merges two OpenAI variants, `a` is text in the first and `{}` in the second; the first
// variant wins, so the result keeps text for `a` and gains `b`.
it.each<[project: (schema: any) => unknown, schema: object, expected: unknown]>([
  [gemini, { type: "integer", enum: [1, 2] }, { type: "string", enum: ["1", "2"] }],
  [gemini, { type: "object", properties: a, required: ["a", "b"] }, { type: "object", properties: a, required: ["a"] }],
  [gemini, { type: "array" }, { type: "array", items: text }],
  [gemini, { type: "string", properties: a, required: ["a"] }, text],
  [projectNode, { type: ["string", "null"], default: "x" }, { type: "string", nullable: true }],
  [projectNode, { const: "x", title: "X" }, { enum: ["x"] }],
  [
    projectNode,
    { type: "object", properties: { a: { type: "object" }, b: text } },
    { type: "object", properties: { b: text } }
  ],
  [removeNullSchemas, { description: "d", anyOf: [text, { type: "null" }] }, { description: "d", ...text }],
  [removeNullSchemas, { anyOf: [text, { type: "null" }, { $ref: "#" }] }, { anyOf: [text, { $ref: "#" }] }],
  [moonshot, { properties: { a: { $ref: "#", description: "d" } } }, { properties: { a: { $ref: "#" } } }],
  [moonshot, { items: [text, { type: "null" }], unevaluatedItems: false }, { items: text }],
  [moonshot, { prefixItems: [text] }, { items: text }],
  [
    openAI,
    { anyOf: [{ properties: a }, { properties: { a: {}, b: text } }] },
    { type: "object", properties: { a: text, b: text }, additionalProperties: false }
  ],
  [openAI, { properties: a }, { type: "object", properties: a }]
])("%o: %j", (project, schema, expected) => assert.deepStrictEqual(project(schema), expected))
