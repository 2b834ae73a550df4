import { openDesk } from "#test/desk.ts"
import { texTest } from "#test/local/tex.ts"
import { expectQuiet } from "#test/quiet.ts"
import { writeThesis } from "./thesis-steps.ts"

texTest("a thesis is imported, broken, repaired, written in two windows and exported as it is seen", async () => {
  await using desk = await openDesk({ config: { permission: { "*": "allow" } } })
  await writeThesis(desk)
  await expectQuiet(desk)
})
