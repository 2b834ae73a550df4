/*
 * Compares JSON Schemas before and after each stage of the conversion. The table covers
 * `normalize` alone, the next test the replacement of references, and the last one the whole path
 * from an Effect schema to the result.
 */
import { assert, it } from "@effect/vitest"
import { Schema } from "effect"
import { fromSchema, inlineLocalReferences, normalize } from "#server/tool/schema.ts"

const text = { type: "string" }
const nothing = { type: "null" }
const notFinite = { type: "string", enum: ["Infinity", "-Infinity", "NaN"] }

/**
 * Each key becomes the title of a test. The pairs show both sides of a rule: null goes only if the
 * property isn't required, and limits are merged only if no key occurs twice, since one minimum
 * would otherwise overwrite the other.
 */
const cases: Readonly<Record<string, readonly [schema: unknown, normalized: unknown]>> = {
  "removes null from optional properties": [
    { properties: { a: { description: "A", anyOf: [text, nothing] } } },
    { properties: { a: { description: "A", ...text } } }
  ],
  "keeps null for required properties": [
    { properties: { a: { anyOf: [text, nothing] } }, required: ["a"] },
    { properties: { a: { anyOf: [text, nothing] } }, required: ["a"] }
  ],
  "removes NaN and Infinity from numbers": [
    { anyOf: [{ type: "number" }, notFinite], title: "N" },
    { type: "number", title: "N" }
  ],
  "replaces a union of any object and any array by an object": [
    { anyOf: [{ type: "object" }, { type: "array" }] },
    { type: "object", properties: {} }
  ],
  "keeps a real union": [{ anyOf: [text, { type: "number" }] }, { anyOf: [text, { type: "number" }] }],
  "merges an intersection without common keys": [
    { type: "integer", allOf: [{ minimum: 0 }, { maximum: 9 }] },
    { type: "integer", minimum: 0, maximum: 9 }
  ],
  "keeps an intersection with common keys": [
    { allOf: [{ minimum: 0 }, { minimum: 1 }] },
    { allOf: [{ minimum: 0 }, { minimum: 1 }] }
  ],
  "removes limits that every integer has": [
    { type: "integer", minimum: 1, maximum: Number.MAX_SAFE_INTEGER },
    { type: "integer", minimum: 1 }
  ],
  "removes additionalProperties if it is true": [
    { type: "object", additionalProperties: true, items: { additionalProperties: false } },
    { type: "object", items: { additionalProperties: false } }
  ]
}
for (const [name, [schema, normalized]] of Object.entries(cases)) {
  it(name, () => assert.deepEqual(normalize(schema), normalized))
}

it("replaces references by their definitions, except for recursive ones", () => {
  // The definition refers to itself through `child`, so replacing every reference would never end.
  const tree = { type: "object", properties: { name: { $ref: "#/$defs/name" }, child: { $ref: "#/$defs/tree" } } }
  const inlined = inlineLocalReferences({
    properties: { top: { $ref: "#/$defs/tree", description: "here" }, other: { $ref: "#/$defs/missing" } },
    $defs: { name: text, tree }
  })
  // Inside `top` the name is filled in, but `child` keeps its reference because tree is already
  // being expanded. An unknown name stays too. The definitions remain in the result, hence
  // `deepInclude`.
  assert.deepInclude(inlined, {
    properties: {
      top: { type: "object", description: "here", properties: { name: text, child: { $ref: "#/$defs/tree" } } },
      other: { $ref: "#/$defs/missing" }
    }
  })
})

it("converts a schema to JSON Schema", () => {
  // The identifier gives the struct a name under which it can become a shared definition. The
  // expected result has it inline and without $defs.
  const item = Schema.Struct({ name: Schema.String }).annotate({ identifier: "Item" })
  const parameters = Schema.Struct({
    items: Schema.Array(item).annotate({ description: "All of them" }),
    count: Schema.optional(Schema.Number)
  })
  // Neither null nor NaN may be left in `count`, and being optional it is missing from `required`.
  assert.deepEqual(fromSchema(parameters), {
    type: "object",
    properties: {
      items: {
        type: "array",
        description: "All of them",
        items: { type: "object", properties: { name: text }, required: ["name"] }
      },
      count: { type: "number" }
    },
    required: ["items"]
  })
})
