import { assert, describe, it } from "@effect/vitest"
import type { StoredMessage } from "#common/message.ts"
import { countNeeded, summaryFirst } from "#server/history/compacted.ts"
import { latest } from "#server/history/latest.ts"
import { answer, question, stored } from "#test/sample.ts"

/** "A" asks, "a" answers it, "C" asks for a summary and "S" is that; a tail and the summary's end are given. */
const conversation = (letters: string, { tail, failed = false }: { tail?: string; failed?: boolean } = {}) =>
  [...letters].map((letter, created): StoredMessage => {
    if (letter === "S") {
      const end = failed ? { error: { name: "UnknownError", data: { message: "" } } as const } : { finish: "stop" }
      return stored(answer("S", "C", { created, summary: true, ...end }))
    }
    if (letter === letter.toLowerCase())
      return stored(answer(letter, letter.toUpperCase(), { created, finish: "stop" }))
    if (letter !== "C") return stored(question(letter, "s", created))
    const request = { type: "compaction", auto: true, ...(tail !== undefined && { tail_start_id: tail }) } as const
    return stored(question("C", "s", created), request)
  })

const names = (messages: readonly StoredMessage[]) => messages.map(({ info }) => info.id).join("")

describe("what a model still reads of a conversation", () => {
  const cases = [
    { name: "without a summary, all", letters: "AaBb", read: "AaBb" },
    { name: "the summary and what followed", letters: "AaCSD", read: "CSD" },
    { name: "the summary, the tail, and what followed", letters: "AaBbCSD", tail: "B", read: "CSBbD" },
    { name: "a tail that starts inside a turn", letters: "AaBbCSD", tail: "b", read: "CSbD" },
    { name: "all, when the summary failed", letters: "AaCSD", failed: true, read: "AaCSD" },
    { name: "all, when the summary with a tail failed", letters: "AaBbCSD", tail: "B", failed: true, read: "CSAaBbD" },
    { name: "all, while the summary is missing", letters: "AaBbC", tail: "B", read: "AaBbC" }
  ]
  for (const { name, letters, read, ...summary } of cases) {
    it(name, () => {
      const messages = conversation(letters, summary)
      const needed = countNeeded(messages.toReversed()) ?? messages.length
      assert.strictEqual(names(summaryFirst(messages.slice(-needed))), read)
    })
  }
})

it("keeps a summary before its tail when the one after it has failed", () => {
  const earlier = conversation("BbCSDd", { tail: "B" })
  const request = stored(question("K", "s", 7), { type: "compaction", auto: true, tail_start_id: "D" })
  const failed = stored(answer("F", "K", { created: 8, summary: true }))
  assert.strictEqual(names(summaryFirst([...earlier, request, failed])), "KFCSBbDd")
})

describe("the newest messages", () => {
  it("are told by their time, not by their place", () => {
    const [a, b, c, s] = conversation("AaCS", { tail: "A" }) as [
      StoredMessage,
      StoredMessage,
      StoredMessage,
      StoredMessage
    ]
    const { user, finished, tasks } = latest([c, s, a, b])
    assert.deepStrictEqual([user, finished, tasks], [c.info, s.info, []])
    assert.deepStrictEqual(latest([a, b, c]).tasks, c.parts)
  })

  it("count no remark that nobody answers", () => {
    const remark = { type: "text", text: "", ignored: true, metadata: { quorvel_scholar_interjection: true } } as const
    const asked = stored(question("a", "s", 1), "a")
    const withFile = stored(question("c", "s", 3), remark, { type: "file", mime: "image/png", url: "" })
    assert.strictEqual(latest([asked, stored(question("b", "s", 2), remark)]).user, asked.info)
    assert.strictEqual(latest([asked, withFile]).user, withFile.info)
  })
})
