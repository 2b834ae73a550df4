import { expect, test } from "vitest"
import { MenuCommands } from "#renderer/app/start/menu-commands.ts"
import { DialogProvider, useDialog } from "#renderer/kit/dialog/stack.tsx"
import { useCommand } from "#renderer/platform/command/command.ts"
import { mountValue } from "#renderer/test/platform.tsx"

test("the menu's shortcut for closing a tab closes an open dialog instead", async () => {
  let choose = (_id: string) => {}
  const closed: string[] = []
  const { value: dialog } = await mountValue(
    () => {
      useCommand().register(() => [{ id: "tab.close", title: "", onSelect: () => closed.push("tab") }])
      MenuCommands({ subscribe: (run) => ((choose = run), () => {}) })
      return useDialog()
    },
    { wrapper: DialogProvider }
  )
  await dialog.show(
    () => "设置",
    () => closed.push("dialog")
  )
  choose("tab.close")
  await expect.poll(() => dialog.active).toBeUndefined()
  choose("tab.close")
  expect(closed).toEqual(["dialog", "tab"])
})
