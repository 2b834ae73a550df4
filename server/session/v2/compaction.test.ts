import { assert, describe, it } from "@effect/vitest"
import type { SessionMessage } from "#common/records/v2/message.ts"
import { buildPrompt, select } from "#server/session/v2/compaction.ts"

const said = (text: string): SessionMessage => ({ id: `msg_${text}`, type: "user", text, time: { created: 1 } })
const summary: SessionMessage = {
  id: "msg_s",
  type: "compaction",
  reason: "auto",
  summary: "s",
  recent: "r",
  time: { created: 1 }
}

/** The text "[User]: aaaa" has three tokens. */
it.each([
  ["keeps the newest messages that fit", ["aaaa", "bbbb", "cccc"], 6, "[User]: aaaa", "[User]: bbbb\n\n[User]: cccc"],
  ["keeps nothing if even the newest message is too long", ["aaaa", "bbbb"], 2, "[User]: aaaa\n\n[User]: bbbb", ""],
  ["keeps everything if it fits", ["aaaa"], 9, "", "[User]: aaaa"]
])("a summary %s", (_, texts, budget, head, recent) => {
  assert.deepStrictEqual(select([summary, ...texts.map(said)], budget), { head, recent })
})

it("a lone summary isn't summarised again, and an earlier summary is part of the next request", () => {
  assert.isUndefined(select([summary], 9))
  assert.include(buildPrompt(["new"], "old"), "<prior-summary>\nold\n</prior-summary>")
})

describe("a file that was read in several calls", () => {
  const read = (id: string, text: string, offset = 1): SessionMessage => ({
    id,
    type: "assistant",
    agent: "build",
    model: { providerID: "p", id: "m" },
    content: [
      {
        type: "tool",
        id,
        name: "read",
        state: {
          status: "completed",
          input: { path: "论文.md", offset },
          content: [{ type: "text", text }],
          structured: {},
          outputPaths: []
        },
        time: { created: 1 }
      }
    ],
    time: { created: 1 }
  })

  it("is only once in the request for a summary, and stays whole in the newest messages", () => {
    const text = Array.from({ length: 9 }, (_, at) => `${"论".repeat(50)}${at}`).join("\n")
    const { head, recent } = select([read("a", text), read("b", text), read("c", text)], 600)!
    assert.strictEqual(head.split(text).length, 2)
    assert.include(head, "[What is missing here is in a later result]")
    assert.include(recent, text)
  })

  it("keeps the rows of each part of a table, also equal ones", () => {
    const rows = "0,0\n1,0\n".repeat(20)
    const { head } = select([read("a", `${rows}2,1`), read("b", `${rows}2,2`, 42)], 0)!
    assert.include(head, `${rows}2,1`)
    assert.include(head, `${rows}2,2`)
  })
})
