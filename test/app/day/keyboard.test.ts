import { test } from "vitest"
import { changeTheThesisByKeyboard, enlargeInEnglishAndDark, reduceInChineseAndLight } from "#test/app/day/keyboard.ts"
import { openDesk } from "#test/desk.ts"
import { expectQuiet } from "#test/quiet.ts"

test("a thesis is changed, reviewed and put back with the keyboard alone, in a small, dark, enlarged window", async () => {
  await using desk = await openDesk({ config: { permission: { bash: "ask" } } })
  await enlargeInEnglishAndDark(desk)
  await changeTheThesisByKeyboard(desk)
  await reduceInChineseAndLight(desk)
  await expectQuiet(desk)
})
