/*
 * Checks which messages a model is given once a conversation has a summary, in what order, and
 * which messages count as the newest. Conversations are spelled as strings of letters that become
 * the ids, so an expected order is a string too. The cases run two functions as a pair: one counts
 * back from the newest message, the other reorders the slice that this count leaves. A letter's
 * position is also its time, on which the checks of `latest` rely.
 */
import { assert, describe, it } from "@effect/vitest"
import { countNeededMessages, moveSummaryFirst } from "#common/compaction.ts"
import type { StoredMessage } from "#common/records/message.ts"
import { latest } from "#server/history/latest.ts"
import { answer, question, stored } from "#test/sample.ts"

/**
 * Builds a conversation from letters: "A" is a prompt, "a" its answer, "C" asks for a summary and "S" is the summary.
 * `tail` names the first message that the summary doesn't cover.
 */
const conversation = (letters: string, { tail, failed = false }: { tail?: string; failed?: boolean } = {}) =>
  [...letters].map((letter, created): StoredMessage => {
    if (letter === "S") {
      // A failed summary gets an error in place of a finish, so `isSummary` rejects it and it
      // replaces nothing.
      const end = failed ? { error: { name: "UnknownError", data: { message: "" } } as const } : { finish: "stop" }
      return stored(answer("S", "C", { created, summary: true, ...end }))
    }
    if (letter === letter.toLowerCase())
      return stored(answer(letter, letter.toUpperCase(), { created, finish: "stop" }))
    if (letter !== "C") return stored(question(letter, "s", created))
    // Without a tail the key is left out, and the count then ends at the request itself.
    const request = { type: "compaction", auto: true, ...(tail !== undefined && { tail_start_id: tail }) } as const
    return stored(question("C", "s", created), request)
  })

const names = (messages: readonly StoredMessage[]) => messages.map(({ info }) => info.id).join("")

describe("the messages that a model needs of a conversation", () => {
  const cases = [
    { name: "are all of them if there is no summary", letters: "AaBb", read: "AaBb" },
    { name: "are the summary and what followed", letters: "AaCSD", read: "CSD" },
    {
      name: "are the summary, the recent messages that it doesn't cover, and what followed",
      letters: "AaBbCSD",
      tail: "B",
      read: "CSBbD"
    },
    { name: "may begin with an answer that the summary doesn't cover", letters: "AaBbCSD", tail: "b", read: "CSbD" },
    { name: "are all of them if the summary failed", letters: "AaCSD", failed: true, read: "AaCSD" },
    {
      name: "are all of them if a summary that leaves recent messages uncovered failed",
      letters: "AaBbCSD",
      tail: "B",
      failed: true,
      read: "CSAaBbD"
    },
    { name: "are all of them while the summary isn't written yet", letters: "AaBbC", tail: "B", read: "AaBbC" }
  ]
  for (const { name, letters, read, ...summary } of cases) {
    it(name, () => {
      const messages = conversation(letters, summary)
      // Undefined means that the whole list is needed. For "AaBbCSD" with the tail "B", the count
      // runs back from D to B and gives 5, and the slice "BbCSD" becomes "CSBbD".
      const needed = countNeededMessages(messages.toReversed()) ?? messages.length
      assert.strictEqual(names(moveSummaryFirst(messages.slice(-needed))), read)
    })
  }
})

it("an earlier summary stays in place if the next one failed", () => {
  const earlier = conversation("BbCSDd", { tail: "B" })
  const request = stored(question("K", "s", 7), { type: "compaction", auto: true, tail_start_id: "D" })
  // F has no finish, so K and F move to the front but drop nothing. What precedes them is ordered
  // by the earlier summary: "BbCSDd" becomes "CSBbDd".
  const failed = stored(answer("F", "K", { created: 8, summary: true }))
  assert.strictEqual(names(moveSummaryFirst([...earlier, request, failed])), "KFCSBbDd")
})

describe("latest", () => {
  it("finds the newest messages by their time, not by their position", () => {
    const [a, b, c, s] = conversation("AaCS", { tail: "A" }) as [
      StoredMessage,
      StoredMessage,
      StoredMessage,
      StoredMessage
    ]
    const { user, finished, tasks } = latest([c, s, a, b])
    assert.deepStrictEqual([user, finished, tasks], [c.info, s.info, []])
    // Until a summary answers it, the request's parts are still expected as tasks.
    assert.deepStrictEqual(latest([a, b, c]).tasks, c.parts)
  })

  it("ignores notes that need no answer", () => {
    const remark = { type: "text", text: "", ignored: true, metadata: { quorvel_scholar_interjection: true } } as const
    const asked = stored(question("a", "s", 1), "a")
    const withFile = stored(question("c", "s", 3), remark, { type: "file", mime: "image/png", url: "" })
    // The newer b holds only the ignored remark, so a is expected; a file beside the remark makes
    // c count.
    assert.strictEqual(latest([asked, stored(question("b", "s", 2), remark)]).user, asked.info)
    assert.strictEqual(latest([asked, withFile]).user, withFile.info)
  })
})
