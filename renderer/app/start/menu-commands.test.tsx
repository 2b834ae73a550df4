/*
 * Checks how commands chosen in the native menu reach the commands of the page. Each test passes
 * its own `subscribe`, keeps the callback that it receives as `choose`, and calls it in place of
 * the menu.
 */
import { getOwner, runWithOwner } from "solid-js"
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
  // The same command is chosen twice. With the dialog open it closes only that, and the second
  // time it reaches the tab.
  choose("tab.close")
  await expect.poll(() => dialog.active).toBeUndefined()
  choose("tab.close")
  expect(closed).toEqual(["dialog", "tab"])
})

test("a command for which the menu has opened the window runs as soon as the page can, and no other does", async () => {
  let choose = (_id: string) => {}
  const chosen: string[] = []
  const { value } = await mountValue(
    () => {
      MenuCommands({ subscribe: (run) => ((choose = run), () => {}) })
      return { command: useCommand(), owner: getOwner() }
    },
    { wrapper: DialogProvider }
  )
  // No command is registered yet. `tab.new` is kept until it is, while `tab.close` is dropped.
  choose("tab.new")
  choose("tab.close")
  const option = (id: string) => ({ id, title: "", onSelect: () => chosen.push(id) })
  // Registers within the component's owner, like a part of the page that loads later.
  runWithOwner(value.owner, () => value.command.register(() => ["tab.close", "tab.new"].map(option)))
  await expect.poll(() => chosen).toEqual(["tab.new"])
})
