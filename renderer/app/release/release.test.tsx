/*
 * Runs the release components in a browser page and checks them through what a user sees, with the
 * Chinese texts. A fake updater, a test platform and a disk in place of the real ones let each
 * test decide what is reported and stored. The steps of a test build on each other, so their order
 * matters.
 */
import { expect, test, vi } from "vitest"
import { page } from "vitest/browser"
import type { UpdaterState } from "#common/bridge/bridge.ts"
import QuorvelAboutSettings from "#renderer/app/release/about.tsx"
import { rememberSeenVersion } from "#renderer/app/release/seen-version.ts"
import TabsInfoPopup from "#renderer/app/release/tabs-introduction.tsx"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { createDisk, createTestPlatform, mount, mountValue } from "#renderer/test/platform.tsx"

test("the settings show the state of the updater and a failed installation, and always unsubscribe", async () => {
  // Stays pending until after `unmount`, to cover a component that is gone before its subscription
  // is confirmed.
  const subscribed = Promise.withResolvers<() => void>()
  // Assigned when the component subscribes, so it can only be called after `mount`.
  let tell!: (state: UpdaterState) => void
  const updates = {
    check: () => Promise.reject(new Error("offline")),
    install: () => Promise.reject(new Error("Update is not ready")),
    subscribe(callback: typeof tell) {
      tell = callback
      return subscribed.promise
    }
  }
  const { unmount } = await mount(() => <QuorvelAboutSettings updates={updates} />)
  const check = page.getByRole("button", { name: "检查更新" })
  await check.click()
  await expect.poll(() => page.getByRole("alert").query()?.textContent).toContain("无法检查更新")

  tell({ status: "idle", automatic: false, available: "9.0.0" })
  await expect.element(page.getByText("Quorvel 9.0.0 已发布")).toBeVisible()
  tell({ status: "downloading", automatic: true })
  await expect.element(check).toBeDisabled()
  // No `percent` was told, so the bar must not claim a value.
  await expect.element(page.getByRole("progressbar")).not.toHaveAttribute("aria-valuenow")
  // The empty line between the two notes must not become a list item.
  tell({ status: "ready", automatic: true, notes: "- 更快的编译\n\n- 修复引用" })
  expect(
    page
      .getByRole("listitem")
      .elements()
      .map((item) => item.textContent)
  ).toEqual(["更快的编译", "修复引用"])
  await page.getByRole("button", { name: "退出并更新" }).click()
  await expect.poll(() => page.getByRole("alert").query()?.textContent).toContain("无法安装更新")

  unmount()
  const stop = vi.fn()
  // Only now does the component get its `stop`, and it still has to call it once.
  subscribed.resolve(stop)
  await expect.poll(() => stop).toHaveBeenCalledOnce()
})

test("the stored version changes with an update", async () => {
  const disk = createDisk()
  // Both versions use the same disk, so the second one starts with "1.0.0" stored and has to
  // replace it.
  for (const version of ["1.0.0", "1.1.0"]) {
    await mountValue(rememberSeenVersion, { platform: createTestPlatform({ version }, disk) })
    await expect.poll(() => [...disk.items].find(([key]) => key.endsWith("highlights.v1"))?.[1]).toContain(version)
  }
})

test("a click on the card about tabs replaces it by the explanation", async () => {
  await mount(() => {
    // Set before the popup is created, since the card only appears while the introduction is
    // pending.
    useSettings().general.setTabsToastPending(true)
    return <TabsInfoPopup />
  })
  await page.getByRole("button", { name: /对话现在以标签页打开/ }).click()
  await expect.element(page.getByRole("dialog", { name: "对话现在以标签页打开" })).toBeVisible()
  expect(document.querySelector('[data-component="tabs-card"]')).toBeNull()
})
