import { test } from "vitest"
import { lookAtTheMainScreens } from "#test/app/day/screens.ts"
import { expectCleanLogs } from "#test/clean-logs.ts"
import { openDesk } from "#test/desk.ts"

test("no main screen has barriers for screen readers, the keyboard or weak eyesight", async () => {
  await using desk = await openDesk({ config: { permission: { bash: "ask" } } })
  await lookAtTheMainScreens(desk)
  // After a reload, the page may not complain about requests that it has cancelled.
  await desk.page.reload()
  await desk.page.getByRole("button", { name: "新建对话", exact: true }).waitFor()
  await expectCleanLogs(desk)
})
