/*
 * Mounts the list on a simulated Windows and follows one server from ready but outdated, through
 * stopped, to ready again. The text is polled, since each state reaches the page asynchronously.
 */
import { expect, test } from "vitest"
import { InactiveWslServers } from "#renderer/dialogs/wsl/servers.tsx"
import { mount } from "#renderer/test/platform.tsx"
import { simulateWindows, ubuntu, withServers } from "#renderer/test/wsl.tsx"

test("a server with an outdated program is offered an update, and any other only a start", async () => {
  const installed: string[] = []
  const ready = { kind: "ready", url: "http://127.0.0.1:4", username: "kestrune", password: "密" } as const
  const check = { distro: ubuntu.distro, resolvedPath: "/usr/bin/kestrune", version: "0.0.9", expectedVersion: "0.1.0" }
  // A ready server is listed only because `matchesDesktop` is false.
  const old = {
    ...withServers(ready),
    kestruneChecks: { [ubuntu.distro]: { ...check, matchesDesktop: false, error: null } }
  }
  const { push, ...options } = simulateWindows({
    getState: async () => old,
    installKestrune: async (distro) => void installed.push(distro)
  })
  const { container } = await mount(() => <InactiveWslServers onDelete={() => {}} />, options)
  const shown = expect.poll(() => container.textContent)
  await shown.toMatch(/Ubuntu.*0\.0\.9.*更新助手/)
  container.querySelector("button")!.click()
  expect(installed).toEqual([ubuntu.distro])
  // A start is expected now, so the pushed state must not contain the outdated check: an update
  // would take precedence over it.
  push({ kind: "stopped" })
  await shown.toMatch(/Ubuntu.*启动/)
  push(ready)
  await shown.toBe("")
})
