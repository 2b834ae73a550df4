import { createSignal } from "solid-js"
import { expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import type { UpdaterState } from "#common/bridge/bridge.ts"
import { WindowsAppMenu } from "#renderer/app/titlebar/titlebar-menu.tsx"
import { Titlebar } from "#renderer/app/titlebar/titlebar.tsx"
import { TitlebarUpdateButton } from "#renderer/app/titlebar/update.tsx"
import { ToastRegion } from "#renderer/kit/toast/region.tsx"
import type { Platform } from "#renderer/platform/platform.ts"
import { createTestPlatform, mount } from "#renderer/test/platform.tsx"
import { startServer } from "#renderer/test/server.ts"
import { pageOn } from "#renderer/test/state.tsx"

test("there is only space for the window buttons if they cover the page", async () => {
  const wrapper = pageOn(await startServer())
  const cases: [Partial<Platform>, left: number, right: number][] = [
    [{ os: "macos", frameless: true }, 76, 0],
    [{ os: "macos", frameless: true, webviewZoom: () => 2 }, 38, 0],
    [{ os: "macos", frameless: true, windowFullscreen: () => true }, 0, 0],
    [{ os: "macos", frameless: false }, 0, 0],
    [{ os: "windows", frameless: true, webviewZoom: () => 1.5 }, 0, 92],
    [{ os: "windows", frameless: false }, 0, 0]
  ]
  for (const [facts, left, right] of cases) {
    const { container, unmount } = await mount(() => <Titlebar />, { wrapper, platform: createTestPlatform(facts) })
    container.style.cssText = "position: fixed; inset: 0"
    const row = container.querySelector('[data-slot="titlebar-row"]')!.getBoundingClientRect()
    expect([row.left, innerWidth - row.right], JSON.stringify(facts)).toEqual([left, right])
    unmount()
  }
})

test("an edit command applies to the previously focused field, and unavailable commands are disabled", async () => {
  const ran: unknown[] = []
  const runDesktopMenuAction = async (action: string) => void ran.push([action, document.activeElement?.tagName])
  await mount(() => [<WindowsAppMenu />, <input />], { platform: createTestPlatform({ runDesktopMenuAction }) })
  await page.getByRole("textbox").click()
  await page.getByRole("button", { name: "应用菜单" }).click()
  await page.getByRole("menuitem", { name: "文件" }).click()
  await expect.element(page.getByRole("menuitem", { name: "新建对话" })).toHaveAttribute("aria-disabled", "true")
  await userEvent.keyboard("{ArrowRight}{ArrowLeft}")
  await page.getByRole("menuitem", { name: "编辑" }).click()
  await page.getByRole("menuitem", { name: /粘贴/ }).click()
  await expect.poll(() => ran).toEqual([["edit.paste", "INPUT"]])
})

test("the update button is visible after the download, and can be clicked again after a failure", async () => {
  const [state, setState] = createSignal<UpdaterState>({ status: "disabled", automatic: false })
  const installation = Promise.withResolvers<void>()
  const updater = { installOnQuit: true, state, check: vi.fn(), install: () => installation.promise }
  await mount(() => [<TitlebarUpdateButton />, <ToastRegion />], { platform: createTestPlatform({ updater }) })
  const button = page.getByTestId("desktop-update-ready")
  expect(button.query()).toBeNull()

  setState({ status: "ready", automatic: true, version: "2.0.0" })
  await button.click()
  await expect.element(button).toBeDisabled()
  installation.reject(new Error("Update is not ready"))
  await expect.element(button).toBeEnabled()
  await expect.element(page.getByText(/无法安装更新/)).toBeVisible()
})
