/*
 * Checks that parseApproval returns a well-formed answer with its reason trimmed, and throws for
 * an answer that departs from that form.
 */
import { expect, test } from "vitest"
import { parseApproval } from "#desktop/approval/model.ts"

const answer = { decision: "approve_once", reason: " 好 ", requestID: "per_1" }

test("a verdict counts only if it has exactly the requested form", () => {
  expect(parseApproval(JSON.stringify(answer), "per_1")).toEqual({ ...answer, reason: "好" })
  const others = [
    { ...answer, requestID: "per_2" },
    { ...answer, decision: "approve" },
    { ...answer, reason: " " },
    { ...answer, reason: "好".repeat(241) },
    { ...answer, confidence: 1 },
    { decision: "approve_once", requestID: "per_1" },
    [answer]
  ].map((other) => JSON.stringify(other))
  // The padded text is still valid JSON, because trailing spaces are allowed, so only the length
  // limit can refuse it.
  for (const text of [...others, `${JSON.stringify(answer)}${" ".repeat(4096)}`, "approve_once", undefined])
    expect(() => parseApproval(text, "per_1")).toThrow(/审批/)
})
