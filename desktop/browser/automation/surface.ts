import type { BrowserWindow } from "electron"
import { browserOperation } from "#desktop/browser/automation/wait.ts"
import type { ResearchBrowsers } from "#desktop/browser/browser.ts"
import type { ApprovalSurface } from "#desktop/workbench/injected/research/contract.ts"
import { runInWorld } from "#desktop/workbench/view/inject.ts"

/** What the agent is about to work on, for smart approval. Nothing when the window shows another conversation's pages. */
export const readResearchPage =
  (browsers: Pick<ResearchBrowsers, "of">) =>
  async (window: BrowserWindow, sessionID: string, { ref }: { readonly ref?: unknown }) => {
    const browser = browsers.of(window)
    const page = browser?.sessionID() === sessionID ? browser.activePage() : undefined
    if (!page) return undefined
    const reading = runInWorld(page, "research", "approval-surface", ...(ref === undefined ? [] : [String(ref)]))
    return browserOperation<ApprovalSurface | undefined>(reading)
  }
