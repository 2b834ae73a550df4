// Takes a quarter of an hour, so it runs only on request: DAY_ROUNDS=5 npm test -- --project app
// test/app/day/memory.test.ts

import { setTimeout as sleep } from "node:timers/promises"
import { expect, test } from "vitest"
import { changeThreeFiles, commentOnLine, lookAtResults, openThesis, undoAndRedo } from "#test/app/day/folder.ts"
import { changeTheThesisByKeyboard, enlargeInEnglishAndDark, reduceInChineseAndLight } from "#test/app/day/keyboard.ts"
import {
  addPapers,
  askAboutPapers,
  fetchPaperByAgent,
  fetchPaperByHand,
  findAndRemoveByHand
} from "#test/app/day/papers.ts"
import { writeThesis } from "#test/app/day/thesis.ts"
import { type Desk, openDesk } from "#test/desk.ts"
import { memoryIn } from "#test/processes.ts"

const rounds = Number(process.env["DAY_ROUNDS"] ?? 0)
const inTheFolder = [openThesis, changeThreeFiles, commentOnLine, undoAndRedo, lookAtResults]
const withPapers = [addPapers, askAboutPapers, findAndRemoveByHand, fetchPaperByAgent, fetchPaperByHand]
const byKeyboard = [enlargeInEnglishAndDark, changeTheThesisByKeyboard, reduceInChineseAndLight]
// The papers come last, because Playwright's clicks in a web page leave the keyboard focus there.
const day = [...inTheFolder, writeThesis, ...byKeyboard, ...withPapers]

test.runIf(rounds > 1)(
  "a day's work that is repeated takes at most a fifth more memory than the first time",
  async () => {
    await using desk = await openDesk({
      config: { permission: { "*": "allow", quorvel_browser: "allow", bash: "ask" } }
    })
    const figures: number[] = []
    for (let round = 0; round < rounds; round++) {
      for (const step of day) await step(desk)
      figures.push(await memoryAtRest(desk))
      console.log(`After round ${round + 1}: ${figures[round]!.toFixed()} MiB`)
    }
    expect(figures.at(-1)).toBeLessThan(figures[0]! * 1.2)
  },
  rounds * 600_000
)

async function memoryAtRest({ app, home }: Desk) {
  for (const page of app.context.pages()) {
    const session = await app.context.newCDPSession(page)
    await session.send("HeapProfiler.collectGarbage")
    await session.detach()
  }
  // The browser releases freed memory only after some seconds.
  await sleep(5000)
  return memoryIn(home)
}
