import type { ModelMessage } from "ai"
import { assert, it } from "vitest"
import { repeatedQuorvelToolFailure } from "#server/session/tool/repeated-failure.ts"

const edit = "quorvel_latex_edit"

const exchange = (toolName: string, result: object, input = {}): ReadonlyArray<ModelMessage> => {
  const call = { toolCallId: crypto.randomUUID(), toolName }
  return [
    { role: "assistant", content: [{ type: "tool-call", ...call, input }] },
    {
      role: "tool",
      content: [{ type: "tool-result", ...call, output: { type: "text", value: JSON.stringify(result) } }]
    }
  ]
}

const refused = exchange(edit, { ok: false, code: "stale" })
const malformed = exchange("invalid", {}, { tool: edit.toUpperCase() })
const proposed = exchange(edit, { ok: true, batch_id: "b" })
const replayed = exchange(edit, { ok: true, batch_id: "b", replayed: true })
const read = exchange(edit, { ok: true, results: [] })
const other = exchange("bash", { code: "x" })
const user: ReadonlyArray<ModelMessage> = [{ role: "user", content: "再试试" }]

it.each([
  ["three failures of either kind", [refused, malformed, refused], [edit]],
  ["also with calls between them that change nothing", [refused, read, refused, replayed, refused], [edit]],
  ["not across a success", [refused, refused, proposed, refused, refused], []],
  ["nor across the user's word", [refused, refused, user, refused], []],
  ["nor of other tools", [other, other, other], []]
])("counts %s", (_, exchanges, expected) =>
  assert.deepStrictEqual(repeatedQuorvelToolFailure(exchanges.flat()), expected)
)
