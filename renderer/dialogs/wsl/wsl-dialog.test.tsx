/*
 * Drives the dialog in a real browser page against a fake WSL, and finds elements by role and by
 * the Simplified Chinese texts. `open` mounts the providers, shows the dialog and hands back the
 * mocked `api`, a `set` that changes the WSL state, and the dialog stack. Assertions through
 * `expect.element` and `expect.poll` retry until they hold, while a plain `expect` looks once, so
 * the plain ones come after something that proves the page is up to date.
 */
import { expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { DialogAddWslServer } from "#renderer/dialogs/wsl/wsl-dialog.tsx"
import { DialogProvider, useDialog } from "#renderer/kit/dialog/stack.tsx"
import { ToastRegion } from "#renderer/kit/toast/region.tsx"
import { mountValue } from "#renderer/test/platform.tsx"
import { createTestWsl, WORKING_WSL } from "#renderer/test/wsl.tsx"
import "#renderer/style.css"

/**
 * Without `exact`, a name would also match longer names that contain it.
 */
const distro = (name: string) => page.getByRole("radio", { name, exact: true })
const button = (name: string) => page.getByRole("button", { name, exact: true })
const text = (words: string | RegExp) => page.getByText(words)

async function open(...given: Parameters<typeof createTestWsl>) {
  // Renamed with a capital letter because JSX takes a lowercase tag for an HTML element.
  const { api, set, platform, wrapper: Wsl } = createTestWsl(...given)
  const { value: dialog } = await mountValue(useDialog, {
    platform,
    wrapper: (props) => (
      <Wsl>
        <DialogProvider>{props.children}</DialogProvider>
        <ToastRegion />
      </Wsl>
    )
  })
  await dialog.show(() => <DialogAddWslServer />)
  return { api, set, dialog }
}

test("the default distribution is selected, checked and added; the catalog leaves out installed ones", async () => {
  const { api, dialog } = await open(WORKING_WSL)
  await expect.element(distro("Ubuntu-24.04")).toBeChecked()
  await expect.element(distro("Old")).toBeDisabled()
  await expect.element(text("不支持 WSL 1")).toBeVisible()
  await expect.element(text("可以添加")).toBeVisible()
  // The nesting is calls, arguments, names: one call whose one argument lists one name. "Old" is
  // missing from it because WSL 1 cannot be used.
  expect(api.probeAddable.mock.calls).toEqual([[["Ubuntu-24.04"]]])

  await text("需要其他发行版？").click()
  // One radio button is left, Debian, since the installed distributions are not offered again.
  expect(page.getByRole("radio").elements()).toHaveLength(1)
  await page.getByRole("textbox").fill("fedora")
  await expect.element(button("安装发行版")).toBeDisabled()
  await page.getByRole("textbox").fill("deb")
  // Nobody clicked Debian: narrowing the search to it is enough to select it.
  await expect.element(distro("Debian")).toBeChecked()
  await button("安装发行版").click()
  await distro("Debian").click({ force: true })
  await button("添加 WSL 服务器").click()
  await expect.poll(() => dialog.active).toBeUndefined()
  // The server goes to Debian and not to the default Ubuntu, so the user's selection wins.
  expect([api.installDistro.mock.calls, api.addServer.mock.calls]).toEqual([[["Debian"]], [["Debian"]]])
})

test("a distribution that must be opened once is checked again when the user asks for it", async () => {
  // Bash and curl count as missing here too, yet the dialog must ask to open the distribution
  // first: nothing can be known about tools where no command runs.
  const closed = { name: "Ubuntu-24.04", canExecute: false, hasBash: false, hasCurl: false, error: null }
  const { api } = await open({ ...WORKING_WSL, distroProbes: { "Ubuntu-24.04": closed } })
  await expect.element(text(/^先打开一次 Ubuntu-24.04/)).toBeVisible()
  await expect.element(button("添加 WSL 服务器")).toBeDisabled()
  expect(api.probeAddable).not.toHaveBeenCalled()
  await button("重新检查").click()
  await expect.element(button("添加 WSL 服务器")).toBeEnabled()
})

test("the dialog says that no distribution is installed only after the check has ended", async () => {
  // Keeps the listing pending until `list()` is called, so the state in between can be examined.
  const { promise: listing, resolve: list } = Promise.withResolvers<void>()
  await open({ ...WORKING_WSL, installed: [], online: [] }, { listing })
  await expect.element(text("正在检查 WSL…")).toBeVisible()
  // `query()` does not wait, so the line before it must first prove that the dialog has rendered.
  expect(text("还没有安装发行版").query()).toBeNull()
  list()
  await expect.element(text("还没有安装发行版")).toBeVisible()
})

test("a failed check is reported once, and isn't repeated until the user acts", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {})
  const { api, set } = await open(WORKING_WSL, { failure: "WSL 没有响应" })
  await expect.element(page.getByText("WSL 没有响应", { exact: true })).toBeVisible()
  set({ online: [] })
  // The vanished catalog button shows that the new state has arrived. Counting earlier could miss
  // a repeated check.
  await expect.element(text("需要其他发行版？")).not.toBeInTheDocument()
  expect([api.probeAddable.mock.calls.length, warn.mock.calls.length]).toEqual([1, 1])
  await button("重新检查").click()
  await expect.poll(() => api.probeAddable.mock.calls.length).toBe(2)
})

test("a dialog that was left while it added a server closes no other dialog", async () => {
  const { api, dialog } = await open(WORKING_WSL)
  // Holds the request open, so the first dialog can be left and a second one shown before the
  // server is added.
  const { promise, resolve } = Promise.withResolvers<{ id: string; distro: string }>()
  api.addServer.mockReturnValue(promise)
  await button("添加 WSL 服务器").click()
  await userEvent.keyboard("{Escape}")
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument()
  await dialog.show(() => <p>服务器</p>)
  resolve({ id: "wsl:Ubuntu-24.04", distro: "Ubuntu-24.04" })
  await promise
  // The late answer must leave the second dialog alone, which is now the active one.
  expect(dialog.active?.closing()).toBe(false)
})

test("without WSL it offers to install that, and then asks for a restart", async () => {
  const error = "适用于 Linux 的 Windows 子系统未安装。可通过运行“wsl.exe --install”进行安装。"
  // Drops `runtime`, so the dialog starts without knowing whether WSL works and has to learn it
  // from the probe result given below.
  const { runtime: _unknown, ...unprobed } = WORKING_WSL
  const { api } = await open(unprobed, { runtime: { available: false, version: null, error } })
  await button("安装 WSL").click()
  await expect.element(text("需要重启 Windows")).toBeVisible()
  expect(api.installWsl).toHaveBeenCalledOnce()
  await userEvent.keyboard("{Escape}")
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument()
})
