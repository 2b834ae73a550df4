/*
 * Checks the limits of a billing request from both sides: lists of exactly the greatest length
 * pass, and one item more is refused.
 */
import { expect, test } from "vitest"
import { isBillingRequest } from "#desktop/workbench/operations/billing.ts"

/**
 * The ids repeat, because only their form and number count.
 */
const turn = (tasks: number) => ({ id: "msg_1", taskIDs: Array<string>(tasks).fill("t-1") })

test.each([
  ["the longest lists", "s".repeat(128), Array(500).fill(turn(100)), true],
  ["too many turns", "ses_1", Array(501).fill(turn(0)), false],
  ["too many tasks", "ses_1", [turn(101)], false],
  ["an id that is a path", "../usage", [], false],
  ["a message id that is not a string", "ses_1", [{ ...turn(0), messageIDs: [1] }], false]
])("a billing request with %s", (_, sessionID, turns, isAdmitted) => {
  expect(isBillingRequest(sessionID, turns)).toBe(isAdmitted)
})
