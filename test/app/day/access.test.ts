import { test } from "vitest"
import { openDesk } from "#test/desk.ts"
import { expectQuiet } from "#test/quiet.ts"
import { lookAtTheMainScreens } from "./screens.ts"

test("no main screen keeps anything from a screen reader, the keyboard or weak eyes", async () => {
  await using desk = await openDesk({ config: { permission: { bash: "ask" } } })
  await lookAtTheMainScreens(desk)
  await expectQuiet(desk)
})
