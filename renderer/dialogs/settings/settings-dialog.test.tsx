/*
 * Tests the settings dialogs of both designs in a browser against real test servers. The function
 * open mounts the providers, waits for the server's data, triggers the command and returns the
 * contexts, through which a test can check or change state behind the interface. Elements are
 * found by their Chinese labels, and what was stored is read back from the settings or from the
 * server.
 */
import { type ParentProps, Show, untrack } from "solid-js"
import { expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { DialogSettings as ClassicSettings } from "#renderer/dialogs/settings/classic-settings-dialog.tsx"
import { DialogSettings } from "#renderer/dialogs/settings/settings-dialog.tsx"
import { DialogProvider } from "#renderer/kit/dialog/stack.tsx"
import { ThemeProvider } from "#renderer/kit/theme/theme-context.tsx"
import { ToastRegion } from "#renderer/kit/toast/region.tsx"
import { base64Encode } from "#renderer/platform/base64.ts"
import { useCommand } from "#renderer/platform/command/command.ts"
import type { Platform } from "#renderer/platform/platform.ts"
import {
  type SettingsDialogProps,
  SettingsDialogProvider,
  useSettingsCommand
} from "#renderer/platform/settings/settings-dialog-context.tsx"
import { SettingsProvider, useSettings } from "#renderer/platform/settings/settings.ts"
import { usePermission } from "#renderer/state/permission/permission.ts"
import { useServerSync } from "#renderer/sync/mirror/server-sync.tsx"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"
import { createTestPlatform, mountValue } from "#renderer/test/platform.tsx"
import { startServer, type TestServer } from "#renderer/test/server.ts"
import { createSession, pageOn } from "#renderer/test/state.tsx"
import "#renderer/style.css"

const button = (name: string | RegExp) => page.getByRole("button", { name })
const field = (name: string) => page.getByLabelText(name, { exact: true })
const tab = (name: string) => page.getByRole("tab", { name, exact: true })
const toggle = (name: string) => page.getByRole("switch", { name, exact: true })
const flip = (name: string) => userEvent.type(toggle(name), " ")
/**
 * Reads from the server itself, so it shows what was stored and not what the page displays.
 */
const configOf = async (server: TestServer) => (await server.client.global.config.get()).data

/** As in the application, each design has its own dialog, and its own pages that register the command. */
async function open(server: TestServer, abilities: Partial<Platform> = {}, href?: string) {
  await page.viewport(1100, 720)
  const Page = pageOn(server, href)
  function Dialog(props: SettingsDialogProps) {
    const { general } = useSettings()
    // The design is read once, untracked, so an open dialog never swaps its view in place; a
    // change shows only in a dialog that is opened anew.
    const View = untrack(general.newLayoutDesigns) ? DialogSettings : ClassicSettings
    return <View {...props} features={{ terminal: true }} />
  }
  const load = async () => ({ DialogSettings: Dialog })
  function Layout() {
    const { general } = useSettings()
    const Command = () => void useSettingsCommand()
    // The two branches look alike but mount separate instances, so a change of design disposes of
    // one registration of the command and makes another.
    return (
      <Show when={general.newLayoutDesigns()} fallback={<Command />}>
        <Command />
      </Show>
    )
  }
  // Layout and the children stand innermost because the hooks they call look for the contexts of
  // the providers around them.
  const wrapper = (props: ParentProps) => (
    <ThemeProvider>
      <SettingsProvider classicLayout>
        <SettingsDialogProvider load={load}>
          <Page>
            <DialogProvider>
              <Layout />
              {props.children}
            </DialogProvider>
          </Page>
        </SettingsDialogProvider>
      </SettingsProvider>
      <ToastRegion />
    </ThemeProvider>
  )
  const use = () => {
    // Occupies mod+p, on which the shortcut test relies for its conflict.
    useCommand().register(() => [{ id: "file.open", title: "打开文件", keybind: "mod+p" }])
    return {
      settings: useSettings(),
      permission: usePermission(),
      sync: useServerSync(),
      servers: useServer(),
      command: useCommand()
    }
  }
  const { value } = await mountValue(use, { platform: createTestPlatform(abilities), wrapper })
  // The dialog is opened only after the data has arrived, and focus on the first tab shows that it
  // is ready for input.
  await expect.poll(() => value.sync().ready).toBe(true)
  value.command.trigger("settings.open")
  await expect.element(tab("通用")).toHaveFocus()
  return value
}

test("a shortcut is recorded, refused if it is taken, and cleared; leaving the page restores all shortcuts", async () => {
  const { settings } = await open(await startServer())
  // The pattern fixes only the start of the name, so the button is still found after its keys have
  // changed.
  const keys = button(/^打开设置/)
  await tab("快捷键").click()
  await keys.click()
  await userEvent.keyboard("{Control>}p{/Control}")
  await expect.element(page.getByText("Ctrl+P 已用于“打开文件”。")).toBeVisible()
  expect(settings.current.keybinds).toEqual({})
  // Shift alone doesn't end the recording, which goes on until a full combination is pressed.
  await userEvent.keyboard("{Shift}{Shift>}K{/Shift}")
  expect(settings.current.keybinds).toEqual({ "settings.open": "shift+k" })

  // The order matters, as Escape must leave the shift+k from the step before. A ">" is stored as
  // the unshifted key with shift, and Backspace clears the shortcut only without a modifier.
  for (const [pressed, stored] of [
    ["{Escape}", "shift+k"],
    ["{Control>}{Shift>}>{/Shift}{/Control}", "mod+shift+."],
    ["{Shift>}{Backspace}{/Shift}", "shift+backspace"],
    ["{Backspace}", "none"]
  ] as const) {
    await keys.click()
    await userEvent.keyboard(pressed)
    expect(settings.keybinds.get("settings.open")).toBe(stored)
  }
  // Typing into the search field during a recording must not be taken as a shortcut.
  await keys.click()
  await userEvent.type(field("搜索命令或按键"), "x")
  expect(settings.keybinds.get("settings.open")).toBe("none")
  // The search hides the row, which the next steps need.
  await field("搜索命令或按键").clear()

  await button("恢复默认").click()
  // The dialog is closed in the middle of a recording. That Ctrl+comma then opens it again proves
  // both that the recording has ended and that the default is back.
  await keys.click()
  await page.getByRole("dialog").getByRole("button", { name: "关闭" }).click()
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument()
  await userEvent.keyboard("{Control>},{/Control}")
  await expect.element(tab("通用")).toBeVisible()
})

test("a switch moves back if its setting can't be stored, a new shell needs a confirmation, and a new design reopens the dialog", async () => {
  const server = await startServer()
  vi.spyOn(console, "error").mockImplementation(() => {})
  const setPinchZoomEnabled = () => Promise.reject(new Error("disk full"))
  const { settings } = await open(server, { managedSettings: true, setPinchZoomEnabled })
  // query looks once without waiting, which is enough here because the dialog already has focus.
  for (const absent of [tab("服务器"), toggle("新版界面")]) expect(absent.query()).toBeNull()
  await flip("双指缩放")
  await expect.element(page.getByText("无法保存这项设置")).toBeVisible()
  await expect.element(toggle("双指缩放")).not.toBeChecked()

  await button(/^Shell/).click()
  // A machine may have bash at several paths, so the first is taken.
  await page.getByRole("option", { name: /bash$/ }).first().click()
  await expect.element(page.getByRole("dialog", { name: "现在更换 Shell？" })).toBeVisible()
  // Choosing a shell stores nothing until the dialog is confirmed.
  expect((await configOf(server)).shell).toBeUndefined()
  await button("更换 Shell").click()
  await expect.poll(async () => (await configOf(server)).shell).toMatch(/bash$/)

  // Makes the switch for the design available, which was absent above.
  settings.general.setOldLayoutEligible(true)
  const before = page.getByRole("dialog", { name: "设置" })
  await expect.element(before).toBeVisible()
  // Keeps the element of the open dialog, to prove later that it was replaced and not merely
  // updated.
  const old = before.element()
  await flip("新版界面")
  await expect.element(toggle("新版界面")).not.toBeChecked()
  expect(old.isConnected).toBe(false)
})

test("the classic settings have their own pages, and switch the auto-accept of a folder without a conversation", async () => {
  const server = await startServer()
  // The route names a folder but no session.
  const folder = `/${base64Encode(server.directory)}/session`
  const { settings, permission } = await open(server, {}, folder)
  settings.general.setOldLayoutEligible(true)
  await expect.element(toggle("自动允许")).toBeDisabled()
  await flip("新版界面")
  await expect.element(toggle("后退与前进")).toBeVisible()
  // The classic design has no tab for providers; it is back once the switch is flipped again.
  expect(
    page
      .getByRole("tab")
      .elements()
      .map((tab) => tab.textContent)
  ).toEqual(["通用", "快捷键", "服务器", "模型"])
  expect(toggle("显示终端").query()).toBeNull()

  await flip("自动允许")
  expect(permission.isAutoAcceptingDirectory(server.directory)).toBe(true)
  await tab("快捷键").click()
  await expect.element(button(/^打开文件/)).toBeVisible()
  await tab("通用").click()
  await flip("新版界面")
  await expect.element(tab("服务商")).toBeVisible()
  expect(settings.current.general.newLayoutDesigns).toBe(true)
})

test("the update button reports that the version is the latest, or why a check has failed", async () => {
  const check = vi.fn<NonNullable<Platform["updater"]>["check"]>()
  // The results are used up in order: the first check succeeds and the second fails.
  check.mockResolvedValueOnce({ status: "up-to-date", automatic: true }).mockRejectedValueOnce(new Error("offline"))
  vi.spyOn(console, "error").mockImplementation(() => {})
  await open(await startServer(), {
    updater: { check, install: async () => {}, installOnQuit: true, state: () => ({ status: "idle", automatic: true }) }
  })
  await button("立即检查").click()
  await expect.element(page.getByText("已是最新版本")).toBeVisible()
  // skipClick leaves Enter as the only press, since the mock has just one prepared result left.
  await userEvent.type(button("立即检查"), "{Enter}", { skipClick: true })
  await expect.element(page.getByText("请求失败")).toBeVisible()
})

test("on the selected server a provider is edited with its secrets, moved without them, and removed", async () => {
  // With two servers, the test can tell whether a change reached the selected one or the window's
  // own.
  const [own, server] = await Promise.all([startServer(), startServer()])
  // The address of the scripted model lets the new provider reach a server that records the
  // headers it gets.
  const baseURL = (await server.client.config.get()).data.provider!["scripted"]!.options!.baseURL!
  // Only the first model has limits, which the form must preserve when the second is removed.
  const models = { a: { name: "甲", limit: { context: 9000, output: 100 } }, b: { name: "乙" } }
  const headers = { "x-token": "secret", "x-lab": "1" }
  const campus = { npm: "@ai-sdk/openai-compatible", name: "校内", options: { baseURL, headers }, models }
  await server.client.auth.set({ providerID: "campus", auth: { type: "api", key: "k" } })
  await server.client.global.config.update({ config: { provider: { campus } } })

  async function sentHeaders() {
    // The answer has to be prepared before the prompt asks for it.
    await server.model.say("好的")
    const sessionID = await createSession(server, { title: "试" })
    const model = { providerID: "campus", modelID: "a" }
    await server.client.session.prompt({ sessionID, model, parts: [{ type: "text", text: "你好" }] })
    const sent = (await server.model.headers()).at(-1)
    return [sent?.["authorization"], sent?.["x-token"], sent?.["x-lab"]]
  }
  async function edit(change: () => Promise<void>) {
    // The pattern also matches the longer name that the first edit gives the provider.
    await button(/^编辑 校内/).click()
    await change()
    await button("保存").click()
    // The form disappears once the change is saved, so the checks that follow don't run too early.
    await expect.element(field("接口地址")).not.toBeInTheDocument()
  }

  const { servers } = await open(own)
  servers.store({ ...server.connection, displayName: "实验室" })
  await tab("服务商").click()
  await button(/^设置所属的服务器/).click()
  await page.getByRole("menuitemradio", { name: /实验室/ }).click()

  // A long-running terminal serves as a probe: a change of name leaves it running, while removing
  // a model closes it.
  await server.client.pty.create({ command: "sleep", args: ["100"] })
  const terminals = async () => (await server.client.pty.list()).data.map(({ status }) => status)
  await edit(() => field("显示名称").fill("校内模型"))
  expect(await terminals()).toEqual(["running"])
  expect((await server.client.provider.list()).data.all.find(({ id }) => id === "campus")?.name).toBe("校内模型")
  await edit(() => button("移除模型").last().click())
  expect(await terminals()).toEqual([])
  const edited = (await configOf(server)).provider?.["campus"]
  expect([edited?.name, edited?.models]).toEqual(["校内模型", { a: models.a }])
  // The key and both headers survive edits that don't touch them.
  expect(await sentHeaders()).toEqual(["Bearer k", "secret", "1"])
  await edit(() => field("API 密钥").fill("k2"))
  expect(await sentHeaders()).toEqual(["Bearer k2", "secret", "1"])
  // The new address reaches the same machine under another host name, yet it counts as a move, so
  // neither the key nor the headers are sent there.
  await edit(() => field("接口地址").fill(baseURL.replace("127.0.0.1", "localhost")))
  await expect.poll(async () => (await server.client.provider.list()).data.connected).toContain("campus")
  expect(await sentHeaders()).toEqual([undefined, undefined, undefined])

  await button("移除 校内模型").click()
  // The exact name picks the confirmation, as the button in the row also carries the provider's
  // name.
  await page.getByRole("button", { name: "移除", exact: true }).click()
  await expect.element(page.getByText("已断开校内模型")).toBeVisible()
  expect((await configOf(server)).provider?.["campus"]).toBeUndefined()
  // The window's own server must have received nothing.
  expect((await configOf(own)).provider).toBeUndefined()
})
