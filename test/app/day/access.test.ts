import { test } from "vitest"
import { lookAtTheMainScreens } from "#test/app/day/screens.ts"
import { openDesk } from "#test/desk.ts"
import { expectQuiet } from "#test/quiet.ts"

test("no main screen keeps anything from a screen reader, the keyboard or weak eyes", async () => {
  await using desk = await openDesk({ config: { permission: { bash: "ask" } } })
  await lookAtTheMainScreens(desk)
  // A page that is left must not complain about what that cuts off.
  await desk.page.reload()
  await desk.page.getByRole("button", { name: "新建对话", exact: true }).waitFor()
  await expectQuiet(desk)
})
