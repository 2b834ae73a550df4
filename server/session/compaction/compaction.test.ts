import { assert, describe, it } from "vitest"
import type { StoredMessage } from "#common/message.ts"
import { clearable } from "#server/session/compaction/compaction.ts"
import { select } from "#server/session/compaction/select.ts"
import { serialize, summaryRequest } from "#server/session/compaction/text.ts"
import { answer, question, stored } from "#test/sample.ts"

function call(tool: string, output: string, compacted?: number) {
  const time = { start: 0, end: 0, ...(compacted !== undefined && { compacted }) }
  const state = { status: "completed", input: { path: "稿" }, title: "", output, metadata: {}, time } as const
  return { type: "tool", tool, callID: "c", state } as const
}

describe("what stays as it is", () => {
  /** Capitals ask and small letters answer, each with 100 tokens. */
  const conversation = (letters: string) =>
    [...letters].map((id): StoredMessage => stored(/[A-Z]/.test(id) ? question(id) : answer(id, ""), "x".repeat(400)))

  it.each([
    ["the turns that fit", "AaBbCc", { budget: 450 }, "B"],
    ["no more turns than the configuration says", "AaBbCc", { budget: 450, tailTurns: 1 }, "C"],
    ["nothing, if it says so", "AaBbCc", { budget: 450, tailTurns: 0 }, undefined],
    ["the last steps of a turn that does not fit", "AaBbcd", { budget: 250 }, "c"],
    ["nothing, when no step fits", "AaBb", { budget: 50 }, undefined],
    ["nothing, when all would", "AaBb", { budget: 1000 }, undefined],
    ["a question without an answer, however long", "AaB", { budget: 50 }, "B"],
    ["only that question, when all would", "AaB", { budget: 1000 }, "B"]
  ])("is %s", (_, letters, limits, first) => {
    const { head, tail_start_id } = select(conversation(letters), limits)
    assert.strictEqual(tail_start_id, first)
    assert.strictEqual(head.map(({ info }) => info.id).join(""), first ? letters.split(first)[0] : letters)
  })
})

describe("the writer of a summary", () => {
  it("reads who said and did what", () => {
    const picture = { type: "file", mime: "image/png", url: "" } as const
    const brokenOff = { type: "text", text: "我", ignored: true } as const
    assert.strictEqual(serialize(stored(question("A"), picture)), "[Attached image/png: file]")
    assert.deepStrictEqual(
      serialize(stored(answer("a", "A"), brokenOff, "我看看", call("read", "旧", 1))).split("\n"),
      [
        "[Assistant]: 我看看",
        '[Assistant tool call]: read({"path":"稿"})',
        "[Tool result]: [Old tool result content cleared]"
      ]
    )
  })

  it("reads a long text whole where there is room, and the summary before also where there is none", () => {
    const paper = "鹭".repeat(30_000)
    const earlier = "摘".repeat(3000)
    const messages = [
      stored(answer("S", "C", { summary: true, finish: "stop" }), earlier),
      stored(question("A"), paper),
      stored(answer("F", "D", { summary: true }), "half a summary")
    ]
    assert.include(summaryRequest(messages, 200_000), paper)
    const short = summaryRequest(messages, 12_000)
    assert.include(short, earlier)
    assert.notInclude(short, "half a summary")
    assert.isBelow(Buffer.byteLength(short), 13_000)
  })
})

it("clears old outputs, but no skill, none of the last two turns, and nothing before one that is cleared", () => {
  const long = "x".repeat(4 * 30_000)
  const turn = (id: string, ...calls: readonly ReturnType<typeof call>[]) => [
    stored(question(id.toUpperCase())),
    stored(answer(id, id.toUpperCase()), ...calls)
  ]
  const messages = [
    ...turn(
      "a",
      call("read", long),
      call("read", long, 1),
      call("read", long),
      call("skill", long),
      call("read", long)
    ),
    ...turn("b", call("read", long)),
    ...turn("c", call("read", long))
  ]
  assert.deepStrictEqual(
    clearable(messages).map(({ part }) => part.id),
    ["a.2"]
  )
})
