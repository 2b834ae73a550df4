/*
 * Opens the workspace without a bridge and checks that both panels explain themselves instead of
 * failing.
 */
import { expect, test } from "vitest"
import { page } from "vitest/browser"
import { openWorkspace, STAND_INS } from "#renderer/test/workspace.tsx"
import BrowserBody from "#renderer/workbench/browser-body.tsx"
import DocumentsPanel from "#renderer/workbench/documents/documents-body.tsx"

test("in a plain browser, a panel without its part of the desktop says so", async () => {
  const bodies = { ...STAND_INS, browser: BrowserBody, documents: DocumentsPanel }
  const { shell, showSession } = await openWorkspace({ bodies })
  await showSession("ses_1")
  for (const panel of ["browser", "documents"] as const) {
    shell.setState({ panel })
    await expect.element(page.getByText("这项功能需要在桌面应用中使用。")).toBeVisible()
  }
})
