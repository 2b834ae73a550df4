import { expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { SettingsProvider, useSettings } from "#renderer/platform/settings/settings.ts"
import { SessionHeader } from "#renderer/session/header/header.tsx"
import { serverStatusTone, type StatusFacts } from "#renderer/session/header/tone.ts"
import { type SessionSlots, SessionSlotsProvider, type StatusCards } from "#renderer/session/slots.ts"
import { offerTitlebarMount } from "#renderer/state/titlebar.ts"
import { createTestPlatform, mount } from "#renderer/test/platform.tsx"
import { startServer } from "#renderer/test/server.ts"
import { pageOn } from "#renderer/test/state.tsx"

async function openHeader(slots: SessionSlots, { classic = false } = {}) {
  await page.viewport(1000, 500)
  const server = await startServer()
  const openPath = vi.fn(async () => {})
  function Bar() {
    useSettings().general.setNewLayoutDesigns(!classic)
    return (
      <SessionSlotsProvider {...slots}>
        <div ref={(element) => offerTitlebarMount("center", element)} />
        <div ref={(element) => offerTitlebarMount("right", element)} />
        <SessionHeader />
      </SessionSlotsProvider>
    )
  }
  const view = () => (
    <SettingsProvider classicLayout>
      <Bar />
    </SettingsProvider>
  )
  const platform = createTestPlatform({ openPath, checkAppExists: async (name) => name === "code" })
  await mount(view, { platform, wrapper: pageOn(server) })
  return { server, openPath }
}

test("only controls that lead somewhere show, and the search box names the project", async () => {
  const { server } = await openHeader({ loadPalette: vi.fn() })
  await expect.element(page.getByRole("button")).toHaveTextContent(`搜索${server.directory.split("/").at(-1)}`)
})

test("the status card is loaded at its first opening, and exists only while it is open", async () => {
  const cards = Promise.withResolvers<StatusCards>()
  const loadStatusCards = vi.fn(() => cards.promise)
  await openHeader({ loadStatusCards })
  const button = page.getByRole("button", { name: "运行状态" })
  await expect.element(button).toHaveAttribute("aria-description", "一切正常")
  expect(loadStatusCards).not.toHaveBeenCalled()

  await button.click()
  expect(document.querySelector('[data-slot="status-placeholder"]')).not.toBeNull()
  cards.resolve({ StatusPopoverBody: () => "服务列表", StatusPopoverServerBody: () => null })
  await expect.element(page.getByText("服务列表")).toBeVisible()
  await userEvent.keyboard("{Escape}")
  await expect.element(page.getByText("服务列表")).not.toBeInTheDocument()
})

test("in the classic layout a chosen program opens the folder and becomes the button's own", async () => {
  const { server, openPath } = await openHeader({}, { classic: true })
  await page.getByRole("button", { name: "选择打开方式" }).click()
  await page.getByRole("menuitemradio", { name: "VS Code" }).click()
  await expect.element(page.getByRole("button", { name: "在 VS Code 中打开" })).toBeEnabled()
  expect(openPath.mock.calls).toEqual([[server.directory, "code"]])
})

test.each<[Partial<StatusFacts>, string]>([
  [{ mcp: ["connected", "disabled", "pending"], lsp: ["connected"] }, "success"],
  [{ mcp: ["failed"] }, "warning"],
  [{ lsp: ["error"] }, "warning"],
  [{ mcp: ["failed", "needs_auth"] }, "accent"],
  [{ ready: false, mcp: ["failed"] }, "neutral"],
  [{ serverHealth: undefined }, "neutral"],
  [{ serverHealth: false, ready: false }, "critical"]
])("the dot of %j is %s", (facts, tone) => {
  expect(serverStatusTone({ serverHealth: true, ready: true, mcp: [], lsp: [], ...facts })).toBe(tone)
})
