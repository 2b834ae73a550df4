import { createRoot, createSignal } from "solid-js"
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { ControlledDialog } from "#renderer/kit/dialog/controlled.tsx"
import { Select } from "#renderer/kit/menu/select.tsx"
import { useCommand } from "#renderer/platform/command/command.ts"
import { formatKeybindParts, matchKeybind, parseKeybind } from "#renderer/platform/command/keybind.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { mount, mountValue } from "#renderer/test/platform.tsx"

const runOn = (system: string) => void vi.spyOn(navigator, "userAgent", "get").mockReturnValue(system)
beforeEach(() => runOn("Windows"))
afterEach(() => void vi.restoreAllMocks())

test.each<[string, KeyboardEventInit, boolean]>([
  [" Mod+Shift+K ", { key: "K", ctrlKey: true, shiftKey: true }, true],
  ["mod+w", { key: "W", ctrlKey: true, shiftKey: true }, false],
  ["mod+t,mod+n", { key: "n", ctrlKey: true }, true],
  ["mod+t", { key: "t", metaKey: true }, false],
  ["mod+comma", { key: "，", code: "Comma", ctrlKey: true }, true],
  ["mod+,", { key: ",", ctrlKey: true }, false],
  ["mod+t", { key: "е", code: "KeyT", ctrlKey: true }, true],
  ["mod+w", { key: "z", code: "KeyW", ctrlKey: true }, false],
  ["mod+shift+[", { key: "{", code: "BracketLeft", ctrlKey: true, shiftKey: true }, true],
  ["alt+e", { key: "Dead", code: "KeyE", altKey: true }, true],
  ["space", { key: " " }, true],
  ["none", { key: "none" }, false]
])("%j and %j match: %s", (text, press, matches) => {
  expect(matchKeybind(parseKeybind(text), new KeyboardEvent("keydown", press))).toBe(matches)
})

test.each([
  ["Macintosh", "mod+shift+d", ["⇧", "⌘", "D"]],
  ["Windows", "shift+mod+space,f5", ["Ctrl", "Shift", "空格"]],
  ["Linux", "option+arrowup", ["Alt", "↑"]],
  ["Linux", "mod", ["Ctrl"]]
])("on %s %s is shown as %j", async (system, text, parts) => {
  runOn(system)
  expect(formatKeybindParts(text, (await mountValue(useLanguage)).value.t)).toEqual(parts)
})

async function setUp() {
  const { value, container } = await mountValue(() => ({ command: useCommand(), settings: useSettings() }))
  const ran: string[] = []
  const createCommand = (name: string, keybind: string, disabled = () => false) =>
    createRoot((dispose) => {
      value.command.register(() => [
        { id: "tab.close", title: name, keybind, disabled: disabled(), onSelect: () => ran.push(name) }
      ])
      return dispose
    })
  const press = (init: KeyboardEventInit, target: Element = container) =>
    target.dispatchEvent(new KeyboardEvent("keydown", { bubbles: true, cancelable: true, ...init }))
  return { ...value, container, ran, createCommand, press }
}

test("of two commands with one id, the last registered one that is enabled runs, even if the other one was updated later", async () => {
  const { command, ran, createCommand, press } = await setUp()
  const [barOff, setBarOff] = createSignal(true)
  const [pageOff, setPageOff] = createSignal(false)
  const run = () => [command.trigger("tab.close"), press({ key: "w", ctrlKey: true })]
  createCommand("bar", "mod+w", barOff)
  const removePage = createCommand("page", "mod+w", pageOff)
  setBarOff(false)
  run()
  setPageOff(true)
  run()
  removePage()
  setBarOff(true)
  run()
  expect(ran).toEqual(["page", "page", "bar", "bar"])
  expect(command.options).toMatchObject([{ title: "bar", disabled: true }])
})

test("the user's shortcut replaces the default, and is still known after the command was removed", async () => {
  const { command, settings, ran, createCommand, press } = await setUp()
  const remove = createCommand("close", "mod+w")
  settings.keybinds.set("tab.close", "alt+x")
  expect([press({ key: "w", ctrlKey: true }), press({ key: "x", altKey: true }), ran]).toEqual([true, false, ["close"]])
  remove()
  settings.keybinds.set("tab.close", "none")
  expect(command.keybind("tab.close")).toBe("")
  settings.keybinds.resetAll()
  expect([command.keybind("tab.close"), command.catalog.length, command.options]).toEqual(["Ctrl+W", 1, []])
})

test("after a change of language, commands that are no longer registered are listed in the new one", async () => {
  const { value } = await mountValue(() => ({ command: useCommand(), language: useLanguage() }))
  const { command, language } = value
  const remove = createRoot((dispose) => {
    command.register(() => [{ id: "tab.close", title: language.t("command.tab.close"), onSelect: () => {} }])
    return dispose
  })
  const titles = () => command.catalog.map(({ title }) => title)
  await expect.poll(titles).toEqual(["关闭标签页"])
  remove()
  language.setLocale("en")
  await expect.poll(titles).toEqual(["Close tab"])
})

test("shortcuts ignore keys of an input method, of typing, in a dialog, and during the recording of a new shortcut", async () => {
  const { command, container, ran, createCommand, press } = await setUp()
  createCommand("close", "mod+w,x")
  const field = container.appendChild(document.createElement("input"))
  const close = { key: "w", ctrlKey: true }
  press({ ...close, isComposing: true })
  press({ key: "x" }, field)
  press(close, container.appendChild((<div data-dialog-layer="0" />) as HTMLElement))
  command.keybinds(false)
  press(close)
  expect(ran).toEqual([])
  command.keybinds(true)
  press(close, field)
  expect(ran).toEqual(["close"])
})

test("an open select in a dialog doesn't let shortcuts through to the page behind", async () => {
  const [open, setOpen] = createSignal(true)
  const close = vi.fn()
  await mount(() => {
    useCommand().register(() => [{ id: "tab.close", title: "关闭", keybind: "mod+e", onSelect: close }])
    return (
      <ControlledDialog open={open()} onOpenChange={setOpen} title="设置">
        <Select options={["浅色", "深色"]} current="浅色" />
      </ControlledDialog>
    )
  })
  await page.getByText("浅色").click()
  await expect.poll(() => document.activeElement?.role).toBe("option")
  await userEvent.keyboard("{Control>}e{/Control}")
  expect(close).not.toHaveBeenCalled()
  await userEvent.keyboard("{Escape}")
  await expect.element(page.getByRole("listbox")).not.toBeInTheDocument()
  await userEvent.keyboard("{Escape}")
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument()
  await userEvent.keyboard("{Control>}e{/Control}")
  expect(close).toHaveBeenCalledOnce()
})
