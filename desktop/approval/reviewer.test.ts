/*
 * Drives the approval reviewer through stubbed steps that play the agent server and the model. A
 * shared set of pending ids links them: the reviewer lists it, a reply removes its own id, and a
 * denial empties it. The cases look at the order of replies, a failed switch-on and the limit on
 * parallel reviews.
 */
import { setTimeout as sleep } from "node:timers/promises"
import { expect, test } from "vitest"
import type { ApprovalDecision } from "#desktop/approval/decision.ts"
import { createApprovalReviewer } from "#desktop/approval/reviewer.ts"
import { RequestResolved } from "#desktop/approval/server.ts"

const switchOn = async () => ({
  scope: { owner: "", sessionID: "ses_1", directory: "/" },
  disable: async () => {}
})

/** Returns a session whose model decides as given. As on the agent server, a rejection answers all pending requests. */
function sessionWith(verdicts: Record<string, ApprovalDecision["decision"]>, enable = switchOn) {
  const waiting = new Set(Object.keys(verdicts))
  const replies: string[] = []
  let busy = 0
  const counts: number[] = []
  const reviewer = createApprovalReviewer({
    enable,
    pendingIDs: async () => [...waiting],
    async read(scope, id, signal) {
      signal.throwIfAborted()
      const request = { id, sessionID: "ses_1", action: "read", resources: [] }
      return { ...scope, request, turnID: "msg_1", instruction: "", pathsVerified: true }
    },
    automatic: async () => undefined,
    authorize: async () => undefined,
    async review({ request: { id: requestID } }) {
      // The largest entry is the peak of parallel reviews. Without the pause below, calls would
      // never overlap and the peak would stay at 1.
      counts.push(++busy)
      await sleep(5)
      busy--
      return { requestID, decision: verdicts[requestID]!, reason: "因为" }
    },
    async reply(_, { requestID, decision }) {
      // An id can be answered once. If `a` and `b` are both denied, the first reply empties the
      // set and the second throws, so one "deny" is recorded.
      if (!waiting.delete(requestID)) throw new RequestResolved()
      if (decision === "deny") waiting.clear()
      replies.push(decision)
    }
  })
  return { reviewer, replies, waiting, counts }
}

test.each([
  ["after the approvals", { a: "deny", b: "approve_once" }, ["approve_once", "deny"], []],
  ["once for several", { a: "deny", b: "deny" }, ["deny"], []],
  ["not while the user has to decide another", { a: "deny", b: "ask_user" }, [], ["a", "b"]]
] as const)("a denial is sent %s", async (_, verdicts, sent, left) => {
  // Only `a` is handed to the reviewer, which has to find `b` through the pending ids before it
  // sends the denial.
  const { reviewer, replies, waiting } = sessionWith(verdicts)
  // The request arrives before the click that switches the mode on.
  const review = reviewer.review("a")
  void reviewer.setMode(true)
  expect(await review).toBe(true)
  expect([replies, [...waiting]]).toEqual([sent, left])
})

test("an error while switching on is reported once, and not again when the page closes", async () => {
  const enable = async () => Promise.reject(new Error("no"))
  const { reviewer } = sessionWith({}, enable)
  // The failed mode is dropped before this rejects, so the next call finds nothing to switch off
  // and no old error.
  await expect(reviewer.setMode(true)).rejects.toThrow("no")
  expect(await reviewer.setMode(false)).toMatchObject({ enabled: false })
})

test("three reviews run at the same time, and the waiting ones end when the mode is switched off", async () => {
  const names = ["a", "b", "c", "d", "e", "f", "g"]
  const { reviewer, counts, replies } = sessionWith(Object.fromEntries(names.map((name) => [name, "approve_once"])))
  void reviewer.setMode(true)
  const reviews = names.map((name) => reviewer.review(name))
  // Switching off after this aborts the signal. Queued reviews still get a slot, but their first
  // read throws, so fewer than seven replies are sent.
  await reviews[0]
  expect(await reviewer.setMode(false)).toMatchObject({ enabled: false })
  await Promise.all(reviews)
  expect([Math.max(...counts), replies.length < names.length]).toEqual([3, true])
  expect(await reviewer.review("a")).toBe(false)
})
