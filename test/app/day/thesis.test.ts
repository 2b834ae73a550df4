import { writeThesisByKeyboard } from "#test/app/day/thesis-keyboard.ts"
import { writeThesis } from "#test/app/day/thesis.ts"
import { expectCleanLogs } from "#test/clean-logs.ts"
import { openDesk } from "#test/desk.ts"
import { texTest } from "#test/local/tex.ts"

for (const [means, write] of [
  ["the mouse", writeThesis],
  ["the keyboard alone", writeThesisByKeyboard]
] as const)
  texTest(
    `with ${means}, a thesis is imported, repaired, written in two windows and exported as it is seen`,
    async () => {
      await using desk = await openDesk({ config: { permission: { "*": "allow" } } })
      await write(desk)
      await expectCleanLogs(desk)
    }
  )
