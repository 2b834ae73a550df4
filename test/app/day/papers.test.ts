/*
 * Runs the five paper steps once, in order, on a single desk whose permissions let the agent act
 * without asking. Afterwards it checks the errors that the app collected, and then the logs.
 */
import { expect, test } from "vitest"
import {
  addPapers,
  askAboutPapers,
  fetchPaperByAgent,
  fetchPaperByHand,
  findAndRemoveByHand
} from "#test/app/day/papers.ts"
import { expectCleanLogs } from "#test/clean-logs.ts"
import { openDesk } from "#test/desk.ts"

test("ten papers are added, asked about and found again, and more are downloaded in the research browser", async () => {
  await using desk = await openDesk({ config: { permission: { "*": "allow", quorvel_browser: "allow" } } })
  for (const step of [addPapers, askAboutPapers, findAndRemoveByHand, fetchPaperByAgent, fetchPaperByHand])
    await step(desk)
  expect(desk.app.errors).toEqual([])
  await expectCleanLogs(desk)
})
