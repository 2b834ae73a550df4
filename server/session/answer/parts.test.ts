import { assert, it } from "vitest"
import { toolResultOutput } from "#server/session/answer/parts.ts"

const picture = { type: "file", mime: "image/png", url: "data:," } as const

it.each([
  ["a text", { type: "text", value: "鹭" }, { title: "search", metadata: {}, output: "鹭" }],
  ["data", { type: "json", value: { hits: 2 } }, { title: "search", metadata: { hits: 2 }, output: '{"hits":2}' }],
  ["nothing", { type: "json", value: undefined }, { title: "search", metadata: {}, output: "" }],
  [
    "a result in the form of our own tools",
    { type: "json", value: { title: "图", output: "鹭", attachments: [picture, "no file"] } },
    { title: "图", metadata: {}, output: "鹭", attachments: [picture] }
  ]
] as const)("converts the result of a tool: %s", (_, result, expected) =>
  assert.deepStrictEqual(toolResultOutput({ name: "search", result }), expected)
)
