import { test } from "vitest"
import { changeTheThesisByKeyboard, enlargeInEnglishAndDark, reduceInChineseAndLight } from "#test/app/day/keyboard.ts"
import { expectCleanLogs } from "#test/clean-logs.ts"
import { openDesk } from "#test/desk.ts"

test("a thesis is changed, reviewed and put back with the keyboard alone, in a small, dark, enlarged window", async () => {
  await using desk = await openDesk({ config: { permission: { bash: "ask" } } })
  await enlargeInEnglishAndDark(desk)
  await changeTheThesisByKeyboard(desk)
  await reduceInChineseAndLight(desk)
  await expectCleanLogs(desk)
})
