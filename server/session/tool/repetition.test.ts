import { assert, it } from "vitest"
import { finishedCalls, isStuck } from "#server/session/tool/repetition.ts"
import { answer, question, stored } from "#test/sample.ts"

/** Each letter is a call, and the character behind it the result. After "!", the call has failed. */
const history = (calls: string) => [
  stored(question("q"), "go"),
  ...calls.split(" ").map((call, index) => {
    const run = { input: { path: call[0] }, metadata: {}, time: { start: 0, end: 0 } }
    const state =
      call[1] === "!"
        ? ({ ...run, status: "error", error: call } as const)
        : ({ ...run, status: "completed", title: "", output: call } as const)
    return stored(answer(`a${index}`, "q"), { type: "tool", tool: "read", callID: `c${index}`, state })
  })
]

it.each([
  ["a1 a1 a1 a1", false],
  ["a1 a1 a1 a1 a1", true],
  ["a1 a1 a1 a1 a1 a1", false],
  ["a! a! a! a! a!", true],
  ["a! a! a! a! a1", false],
  ["a1 a2 a3 a4 a5", false],
  ["a1 b1 a1 b2 a1 b3 a1 b4 a1", false],
  ["a1 b1 a1 b1 a1 b1 a1 b1 a1 b1 a1", true]
])("after the calls %s, asks about another a: %s", (calls, expected) =>
  assert.strictEqual(isStuck(finishedCalls(history(calls)), { tool: "read", input: { path: "a" } }), expected)
)
