import { MemoryRouter } from "@solidjs/router"
import type { ParentProps } from "solid-js"
import { expect, test, vi } from "vitest"
import { userEvent } from "vitest/browser"
import { GLOBAL_STORAGE } from "#common/page-store/store-name.ts"
import { DialogProvider } from "#renderer/kit/dialog/stack.tsx"
import { useCommand } from "#renderer/platform/command/command.ts"
import { SettingsDialogProvider, useSettingsCommand } from "#renderer/platform/settings/settings-dialog-context.tsx"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { compareVersions, shouldEnableNewLayout } from "#renderer/platform/settings/version.ts"
import { flushPersisted } from "#renderer/platform/storage/persisted.ts"
import { createDisk, createTestPlatform, mountValue } from "#renderer/test/platform.tsx"

test("settings survive a restart, and the visibility of agents is decided only once", async () => {
  const disk = createDisk()
  const start = () => mountValue(useSettings, { platform: createTestPlatform({}, disk) })
  const first = await start()
  first.value.general.initializeAgentVisibility(true)
  first.value.general.setNewLayoutDesigns(false)
  first.value.sounds.setAgentEnabled(false)
  first.value.appearance.setUIFont("霞鹜文楷")
  first.unmount()

  const { general, sounds, notifications } = (await start()).value
  general.initializeAgentVisibility(false)
  expect([
    general.showCustomAgents(),
    general.newLayoutDesigns(),
    sounds.agentEnabled(),
    notifications.agent()
  ]).toEqual([true, true, false, true])
  expect(document.documentElement.style.getPropertyValue("--font-family-sans")).toContain("霞鹜文楷")
})

test("changes of files are shown after an update, unless the user collapses them then", async () => {
  const disk = createDisk()
  const start = () => mountValue(useSettings, { platform: createTestPlatform({}, disk) })
  const stored = { general: { editToolPartsExpanded: false, showTerminal: false } }
  disk.items.set(`${GLOBAL_STORAGE}:settings`, JSON.stringify(stored))
  const updated = await start()
  const { editToolPartsExpanded, showTerminal, setEditToolPartsExpanded } = updated.value.general
  await expect.poll(() => [editToolPartsExpanded(), showTerminal()]).toEqual([true, false])

  setEditToolPartsExpanded(false)
  await flushPersisted(updated.platform)
  updated.unmount()
  const { general, ready } = (await start()).value
  await expect.poll(ready).toBe(true)
  expect(general.editToolPartsExpanded()).toBe(false)
})

test.each([
  [" v1.10.0", "1.2.9", 8],
  ["1.2.3-beta+1", "V1.2.3", 0],
  ["1.2", "1.2.0", undefined]
])("%s compared with %s gives %s", (a, b, order) => expect(compareVersions(a, b)).toBe(order))

test.each([
  [undefined, "2.0.1", true],
  ["2.0.0", "2.1.0", true],
  ["2.0.1", "2.1.0", false],
  ["1.0.0", "2.0.0", false],
  ["dev", "2.1.0", false]
])("an update from %s to %s enables the new layout: %s", (previous, current, on) =>
  expect(shouldEnableNewLayout(previous, current, "2.0.0")).toBe(on)
)

const useCommands = () => ({ open: useSettingsCommand(), command: useCommand() })

test("without a settings dialog there is no settings command", async () => {
  const { value } = await mountValue(useCommands)
  expect([value.open, value.command.options]).toEqual([undefined, []])
})

test("pressing the settings shortcut twice while the dialog loads shows it once", async () => {
  const loaded = Promise.withResolvers<void>()
  const DialogSettings = vi.fn(() => <p>设置</p>)
  const load = vi.fn(() => loaded.promise.then(() => ({ DialogSettings })))
  const wrapper = (props: ParentProps) => (
    <DialogProvider>
      <SettingsDialogProvider load={load}>
        <MemoryRouter root={() => props.children} />
      </SettingsDialogProvider>
    </DialogProvider>
  )
  await mountValue(useCommands, { wrapper })
  await userEvent.keyboard("{ControlOrMeta>},,{/ControlOrMeta}")
  loaded.resolve()
  await expect.poll(() => document.body.textContent).toContain("设置")
  expect([load.mock.calls.length, DialogSettings.mock.calls.length]).toEqual([2, 1])
})
