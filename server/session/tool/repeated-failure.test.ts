import type { ModelMessage } from "ai"
import { assert, it } from "vitest"
import { toSystemReminder } from "#server/config/prompt-text.ts"
import { repeatedQuorvelToolFailure } from "#server/session/tool/repeated-failure.ts"
import { InvalidArgumentsError } from "#server/tool/tool.ts"

const edit = "quorvel_latex_edit"

function exchange(toolName: string, result: object, input = {}): readonly ModelMessage[] {
  const call = { toolCallId: crypto.randomUUID(), toolName }
  const output =
    result instanceof Error
      ? { type: "error-text" as const, value: result.message }
      : { type: "text" as const, value: JSON.stringify(result) }
  return [
    { role: "assistant", content: [{ type: "tool-call", ...call, input }] },
    { role: "tool", content: [{ type: "tool-result", ...call, output }] }
  ]
}

const refused = exchange(edit, { ok: false, code: "stale" })
const malformed = exchange("invalid", {}, { tool: edit.toUpperCase() })
const misshapen = exchange(edit, new InvalidArgumentsError({ tool: edit, detail: "no operations" }))
const proposed = exchange(edit, { ok: true, batch_id: "b" })
const replayed = exchange(edit, { ok: true, batch_id: "b", replayed: true })
const read = exchange(edit, { ok: true, results: [] })
const other = exchange("bash", { code: "x" })
const picture: readonly ModelMessage[] = [
  {
    role: "user",
    content: [
      { type: "text", text: toSystemReminder("Attached by the tool read:") },
      { type: "file", mediaType: "image/png", data: "" }
    ]
  }
]
const user: readonly ModelMessage[] = [{ role: "user", content: "再试试" }]

it.each([
  ["after three failures of any kind", [refused, malformed, misshapen], [edit]],
  [
    "after three failures with calls between them that changed nothing",
    [refused, read, refused, replayed, refused],
    [edit]
  ],
  ["after three failures with a picture of a tool between them", [refused, refused, picture, refused], [edit]],
  ["but not if a success came between the failures", [refused, refused, proposed, refused, refused], []],
  ["but not if the user wrote between the failures", [refused, refused, user, refused], []],
  ["but not for tools that aren't watched", [other, other, other], []]
])("withdraws a tool %s", (_, exchanges, expected) =>
  assert.deepStrictEqual(repeatedQuorvelToolFailure(exchanges.flat()), expected)
)
