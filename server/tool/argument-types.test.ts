/*
 * Checks `correctTypes` with pairs of sent and expected arguments against one schema: values that
 * convert cleanly change, optional empty ones vanish, and ambiguous ones stay as sent.
 */
import { assert, it } from "vitest"
import { correctTypes } from "#server/tool/argument-types.ts"

/**
 * Only `path` is required, so its null or empty text stays. `parent` has no plain `type`, so its
 * null is kept too.
 */
const schema = {
  type: "object",
  properties: {
    path: { type: "string" },
    limit: { type: "integer" },
    all: { type: "boolean" },
    names: { type: "array", items: { type: "string" } },
    edits: { type: "array", items: { type: "object", properties: { line: { type: "number" } } } },
    parent: { anyOf: [{ type: "string" }, { type: "null" }] }
  },
  required: ["path"]
}

// "3.5" parses to a number but not to an integer, so the text is returned unchanged. `other` stays
// because the schema doesn't describe it.
it.each([
  [
    { path: "a", limit: "3", all: "True" },
    { path: "a", limit: 3, all: true }
  ],
  [
    { path: 2024, names: '["甲", "乙"]' },
    { path: "2024", names: ["甲", "乙"] }
  ],
  [
    { path: "a", edits: '[{"line": "7"}]' },
    { path: "a", edits: [{ line: 7 }] }
  ],
  [
    { path: "a", limit: null, parent: null },
    { path: "a", parent: null }
  ],
  [{ path: "", limit: "", names: "null", all: "None" }, { path: "" }],
  // These texts are meant as they are, or nobody knows what is meant.
  [{ path: "3" }, { path: "3" }],
  [{ path: '["a"]' }, { path: '["a"]' }],
  [
    { path: null, limit: "three", names: "a.md", all: 1 },
    { path: null, limit: "three", names: "a.md", all: 1 }
  ],
  [
    { path: "a", limit: "3.5", other: "1" },
    { path: "a", limit: "3.5", other: "1" }
  ]
])("takes the arguments %j as %j", (sent, taken) => assert.deepStrictEqual(correctTypes(sent, schema), taken))
