/*
 * Runs the hook behind the "open in" button without any interface, on a test platform whose
 * abilities each test chooses. The cases cover which programs are offered, how the choice is
 * stored, how repeated clicks and errors are handled, and which folders count as local. A shared
 * `disk` lets several hooks see the same stored choice, as after a restart.
 */
import { expect, onTestFinished, test, vi } from "vitest"
import { dismissToast, toasts } from "#renderer/kit/toast/toast.ts"
import type { Platform } from "#renderer/platform/platform.ts"
import { useOpenInApp } from "#renderer/session/header/open-in-app.ts"
import type { ServerConnection } from "#renderer/sync/server/connection.ts"
import { createDisk, createTestPlatform, mountValue } from "#renderer/test/platform.tsx"
import { connectedTo } from "#renderer/test/sync.tsx"

const http = { url: "http://127.0.0.1:1" }
const own: ServerConnection = { type: "sidecar", variant: "base", http }
const ubuntu: ServerConnection = { type: "sidecar", variant: "wsl", distro: "Ubuntu", label: "WSL", http }
/**
 * Has the same loopback URL as the others, so only the connection's type tells that the folder is
 * elsewhere.
 */
const tunnel: ServerConnection = { type: "http", http }

async function open(abilities: Partial<Platform>, { disk = createDisk(), connection = own } = {}) {
  // Requests never settle, so no server response can influence a test. `abilities` comes last and
  // may replace even this `fetch`.
  const platform = createTestPlatform({ fetch: () => new Promise(() => {}), ...abilities }, disk)
  const wrapper = connectedTo({ connection, directory: "/论文" })
  return mountValue(() => useOpenInApp(() => "/论文"), { platform, wrapper })
}

test("only installed programs are offered, and a choice is kept while its program isn't installed", async () => {
  const disk = createDisk()
  // Covers three outcomes: `zed` rejects, `code` is found, and other names are absent. A rejected
  // check must count as not installed.
  const checkAppExists = async (name: string) => (name === "zed" ? Promise.reject(new Error("no")) : name === "code")
  const { value: first } = await open({ checkAppExists }, { disk })
  // Polls because the programs are looked up asynchronously. Before that, only the file manager is
  // listed.
  await expect.poll(() => first.options().map(({ id }) => id)).toEqual(["finder", "vscode"])
  first.selectApp("vscode")
  // `zed` isn't among the options, so this call must leave the stored `vscode` alone.
  first.selectApp("zed")
  await expect.poll(() => [...disk.items.values()]).toContain('{"app":"vscode"}')

  // Reads the stored `vscode` while nothing is installed. The next hook on the same disk then
  // shows that the fallback didn't overwrite it.
  const { value: without } = await open({ checkAppExists: async () => false }, { disk })
  const { value: again } = await open({ checkAppExists }, { disk })
  await expect.poll(() => again.current().id).toBe("vscode")
  expect(without.current().id).toBe("finder")
})

test("a double click opens the folder once, and after an error the button works again", async () => {
  onTestFinished(() => toasts().forEach(({ id }) => dismissToast(id)))
  const openPath = vi.fn(() =>
    Promise.reject(new Error("Error invoking remote method 'open-path': Error: 找不到文件夹"))
  )
  const { value: apps } = await open({ openPath })
  // The first call sets `opening` before it first waits, so the second one returns at the guard.
  await Promise.all([apps.openDir("finder"), apps.openDir("finder")])
  // The second argument is undefined because the file manager has no `openWith`. The final `false`
  // shows that a rejection also releases the button.
  expect([openPath.mock.calls, apps.opening()]).toEqual([[["/论文", undefined]], false])
  // One toast, without the prefix that the remote call put before the message.
  expect(toasts().map(({ options }) => options().description)).toEqual(["找不到文件夹"])
})

test.each([
  [
    "a Linux distribution is opened by its Windows path",
    ubuntu,
    [[String.raw`\\wsl.localhost\Ubuntu\论文`, undefined]]
  ],
  ["another computer isn't opened, even if a tunnel leads there", tunnel, []]
])("a folder in %s", async (_, connection, expected) => {
  const openPath = vi.fn(async () => {})
  const { value: apps } = await open({ openPath }, { connection })
  await apps.openDir("finder")
  // An expected call implies that opening is possible, so the length of `expected` also supplies
  // the value for `canOpen`.
  expect([apps.canOpen(), openPath.mock.calls]).toEqual([expected.length > 0, expected])
})
