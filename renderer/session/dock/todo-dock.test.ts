/*
 * Opens the docks twice against a test server, with the immersive composer on and then off, and
 * reads the fold state from the label of the task list's button.
 */
import { expect, test } from "vitest"
import type { ImmersiveDock, ShellSidebar } from "#renderer/state/shell-sidebar.ts"
import { button, interceptFetch, openDocks } from "#renderer/test/docks.tsx"
import { createTestPlatform } from "#renderer/test/platform.tsx"
import { startServer } from "#renderer/test/server.ts"
import { createSession } from "#renderer/test/state.tsx"

test("the task list starts collapsed only while the composer floats over a document", async () => {
  const server = await startServer()
  const sessionID = await createSession(server)
  const todo = [{ content: "核对公式", status: "in_progress", priority: "high" }]
  const platform = createTestPlatform({ fetch: interceptFetch(/^GET .*\/todo/, async () => Response.json(todo)) })
  const open = async (isImmersive: boolean) => {
    const immersive = { available: () => true, enabled: () => isImmersive, setWorking() {} } as Partial<ImmersiveDock>
    const workbench: Partial<ShellSidebar> = { authorized: () => true, immersive: immersive as ImmersiveDock }
    const { sync } = await openDocks(server, sessionID, { platform, workbench })
    sync().session.update((draft) => (draft.session_status[sessionID] = { type: "busy" }))
  }
  // The expand button exists only while the list is collapsed, so finding it proves the initial
  // state.
  await open(true)
  await button("展开任务清单").click()
  await button("收起任务清单").click()
  // The list was left collapsed above, so an expanded one here comes from the new setup and not
  // from the last click.
  await open(false)
  await expect.element(button("收起任务清单")).toBeVisible()
})
