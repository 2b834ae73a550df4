/*
 * Mounts the session header in a real browser page against a test server, and checks the search
 * box, the status card and the menu of programs. `openHeader` builds the page and returns the
 * server and the `openPath` spy, from which the tests derive their expectations. The table at the
 * end needs no page, because the tone is a plain function of its facts.
 */
import { expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { SettingsProvider, useSettings } from "#renderer/platform/settings/settings.ts"
import { SessionHeader } from "#renderer/session/header/header.tsx"
import { serverStatusTone, type StatusFacts } from "#renderer/session/header/tone.ts"
import { registerTitlebarMount } from "#renderer/state/titlebar.ts"
import { ServerConnection } from "#renderer/sync/server/connection.ts"
import { createTestPlatform, mount } from "#renderer/test/platform.tsx"
import { startServer } from "#renderer/test/server.ts"
import { pageOn } from "#renderer/test/state.tsx"

/**
 * The viewport is set before mounting, so the header is wide enough for the search box from its
 * first render.
 */
async function openHeader({ classic = false } = {}) {
  await page.viewport(1000, 500)
  const server = await startServer()
  const openPath = vi.fn(async () => {})
  // Plays the title bar. The header draws only into registered mounts, so without these two
  // elements nothing would appear.
  function Bar() {
    // Runs inside the provider, which `useSettings` needs, and before `SessionHeader` is created,
    // so the header starts in the requested design.
    useSettings().general.setNewLayoutDesigns(!classic)
    return (
      <>
        <div ref={(element) => registerTitlebarMount("center", element)} />
        <div ref={(element) => registerTitlebarMount("right", element)} />
        <SessionHeader />
      </>
    )
  }
  const view = () => (
    <SettingsProvider classicLayout>
      <Bar />
    </SettingsProvider>
  )
  // `code` is the name of VS Code on Windows and Linux. No other program is reported as installed,
  // so the menu offers it beside the file manager.
  const platform = createTestPlatform({ openPath, checkAppExists: async (name) => name === "code" })
  await mount(view, { platform, wrapper: pageOn(server) })
  return { server, openPath }
}

test("the search box names the project", async () => {
  const { server } = await openHeader()
  // The expected name is the last segment of the directory: `/a/b` would give `b`.
  await expect.element(page.getByText(`搜索${server.directory.split("/").at(-1)}`)).toBeVisible()
})

test("the status card exists only while it is open", async () => {
  await openHeader()
  const button = page.getByRole("button", { name: "运行状态" })
  await expect.element(button).toHaveAttribute("aria-description", "一切正常")
  await button.click()
  const card = page.getByRole("tablist")
  await expect.element(card).toBeVisible()
  await userEvent.keyboard("{Escape}")
  // Closing has to remove the card from the document, not just hide it.
  await expect.element(card).not.toBeInTheDocument()
})

test("in the classic design, the program chosen from the menu opens the folder and becomes the default", async () => {
  vi.spyOn(ServerConnection, "builtin").mockReturnValue(true)
  const { server, openPath } = await openHeader({ classic: true })
  await page.getByRole("button", { name: "选择打开方式" }).click()
  // One click does two things: it stores the choice and opens the folder.
  await page.getByRole("menuitemradio", { name: "VS Code" }).click()
  // The label proves the new default. The button is disabled during opening, so being enabled
  // shows that the opening has finished.
  await expect.element(page.getByRole("button", { name: "在 VS Code 中打开" })).toBeEnabled()
  // Comparing the whole call list also proves that the folder was opened only once.
  expect(openPath.mock.calls).toEqual([[server.directory, "code"]])
})

// The rows fix the precedence: an unhealthy server beats missing readiness, missing readiness
// hides a failed MCP server, and `needs_auth` beats `failed`. Disabled and pending servers don't
// spoil `success`.
test.each<[Partial<StatusFacts>, string]>([
  [{ mcp: ["connected", "disabled", "pending"], lsp: ["connected"] }, "success"],
  [{ mcp: ["failed"] }, "warning"],
  [{ lsp: ["error"] }, "warning"],
  [{ mcp: ["failed", "needs_auth"] }, "accent"],
  [{ ready: false, mcp: ["failed"] }, "neutral"],
  [{ serverHealth: undefined }, "neutral"],
  [{ serverHealth: false, ready: false }, "critical"]
])("the status dot for %j is %s", (facts, tone) => {
  // `facts` is spread last, so an explicit `serverHealth: undefined` replaces the healthy default
  // instead of being ignored.
  expect(serverStatusTone({ serverHealth: true, ready: true, mcp: [], lsp: [], ...facts })).toBe(tone)
})
