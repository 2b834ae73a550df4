import { expect, test } from "vitest"
import { sessionTree, sessionTreeRequest } from "#renderer/sync/directory/tree.ts"

const parents = { a: "d", b: "a", c: "a", d: "b", other: "x" }
const tree = sessionTree(Object.entries(parents).map(([id, parentID]) => ({ id, parentID })))
const requests = { c: ["hidden", "of c"], d: ["of d"], other: ["of other"] }

test.for([
  ["a", "of c"],
  ["b", "of d"],
  ["unknown", undefined],
  [undefined, undefined]
])("the nearest request below %s is found, even in a tree with a cycle", ([id, expected]) => {
  expect(sessionTreeRequest(tree, requests, id, (request) => request !== "hidden")).toBe(expected)
})
