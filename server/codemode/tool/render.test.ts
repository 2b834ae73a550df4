/*
 * Checks the exact TypeScript text that renderSchema writes for JSON Schemas. The table covers the
 * form on one line, and a separate case covers the form on several lines with comments. The last
 * case only checks that the output stays below a certain length.
 */
import { expect, it } from "vitest"
import { renderSchema } from "#server/codemode/tool/render.ts"

const text = { type: "string" }
const number = { type: "number" }
/**
 * Refers to itself. The first level is written out, and `next` inside it becomes unknown.
 */
const node = { type: "object", properties: { next: { $ref: "#/$defs/node" }, 名: text } }

// In the last case, one part of allOf leads back to itself, so the whole type is unknown, although
// the other part alone would be a string. In "a~1b", "~1" stands for a slash in the name of the
// definition.
it.each([
  [{ properties: { a: text, b: number }, required: ["a"] }, "{ a: string; b?: number }"],
  [{ type: "object", additionalProperties: { type: ["string", "null"] } }, "{ [key: string]: string | null }"],
  [{ type: "object", properties: { "x-y": {} }, additionalProperties: true }, '{ "x-y"?: unknown }'],
  [{ type: "array", items: { enum: ["a", 1, null] } }, 'Array<"a" | 1 | null>'],
  [{ $ref: "#/$defs/node", $defs: { node } }, "{ next?: unknown; 名?: string }"],
  [{ $ref: "#/definitions/a~1b", definitions: { "a/b": { const: 1 } } }, "1"],
  [{ $ref: "other.json" }, "unknown"],
  [{ anyOf: [number, { type: "string", enum: ["NaN"] }] }, "number"],
  [{ anyOf: [{ type: "object" }, { type: "array" }] }, "{}"],
  [{ oneOf: [text, {}] }, "unknown"],
  [{ anyOf: [text, number], properties: { a: text } }, "(string | number) & { a?: string }"],
  [{ allOf: [{ properties: { a: text } }, { description: "says nothing" }] }, "{ a?: string }"],
  [{ allOf: [text, { $ref: "#/$defs/node" }], $defs: { node } }, "unknown"]
])("writes %j as %s", (schema, type) => expect(renderSchema(schema, { definitions: {}, pretty: false })).toBe(type))

it("writes descriptions as comments, and escapes the end of a comment in them", () => {
  const properties = {
    title: { type: "string", description: "\nOf the */ paper. \n", default: "无题" },
    page: { type: "object", properties: { size: number } },
    years: { type: "array", items: number, maxItems: 2 }
  }
  expect(renderSchema({ properties }, { definitions: {}, pretty: true })).toBe(`{
  /**
   * Of the * / paper.
   *
   * @default "无题"
   */
  title?: string,
  page?: {
    size?: number,
  },
  /** @maxItems 2 */
  years?: Array<number>,
}`)
})

it("limits the output for types that all refer to each other", () => {
  const names = Array.from({ length: 12 }, (_, index) => `t${index}`)
  const properties = Object.fromEntries(names.map((name) => [name, { $ref: `#/$defs/${name}` }]))
  const $defs = Object.fromEntries(names.map((name) => [name, { properties }]))
  // Each of the 12 types refers to all 12. The check for repeated names alone would still allow
  // about 12 × 11 × 10 and so on combinations, so the count of nodes has to stop it.
  expect(renderSchema({ properties, $defs }, { definitions: {}, pretty: false }).length).toBeLessThan(100_000)
})
