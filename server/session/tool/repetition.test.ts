import { assert, it } from "vitest"
import { finishedCalls, isStuck } from "#server/session/tool/repetition.ts"
import { answer, question, stored } from "#test/sample.ts"

/** Each letter is a call, and the digit behind it the result. */
const history = (calls: string) => [
  stored(question("q"), "go"),
  ...calls.split(" ").map((call, index) => {
    const time = { start: 0, end: 0 }
    const state = {
      status: "completed",
      input: { path: call[0] },
      title: "",
      output: call,
      metadata: {},
      time
    } as const
    return stored(answer(`a${index}`, "q"), { type: "tool", tool: "read", callID: `c${index}`, state })
  })
]

it.each([
  ["a1 a1 a1 a1", false],
  ["a1 a1 a1 a1 a1", true],
  ["a1 a1 a1 a1 a1 a1", false],
  ["a1 a2 a3 a4 a5", false],
  ["a1 b1 a1 b2 a1 b3 a1 b4 a1", false],
  ["a1 b1 a1 b1 a1 b1 a1 b1 a1 b1 a1", true]
])("after the calls %s, asks about another a: %s", (calls, expected) =>
  assert.strictEqual(isStuck(finishedCalls(history(calls)), { tool: "read", input: { path: "a" } }), expected)
)
