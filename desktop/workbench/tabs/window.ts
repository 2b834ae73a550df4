// The product pages in the tabs of a window. The app's page refers to them by the ids of its tabs.

import type { BrowserWindow } from "electron"
import type { PageBounds } from "#common/bridge/occlusion.ts"
import type { NativeTab, TabLabels, WorkspaceTabEvent } from "#common/bridge/tabs.ts"
import { wireContextMenu } from "#desktop/shell/menu/context.ts"
import { createTabPage, type TabPage, type TabPageInput } from "#desktop/workbench/tabs/page.ts"
import { type CheckedTab, parseLabels, parseTab, type TabTarget } from "#desktop/workbench/tabs/target.ts"
import { type Claim, stageOf } from "#desktop/workbench/view/stage.ts"
import { registerWritingThemeView } from "#desktop/workbench/writing-page/theme.ts"

export type WindowTabs = ReturnType<typeof createWindowTabs>

interface WindowTabsInput {
  /** Returns the settings for a new page. Rejects if nobody is signed in. */
  prepare(): Promise<Pick<TabPageInput, "products" | "partition">>
  emit(event: WorkspaceTabEvent): void
  /** Called with the visible writing document, or undefined if there is none. */
  onDocument(documentID: string | undefined): void
  /** Returns the title of a document or project, if it is available. */
  titleOf(target: TabTarget & { targetID: string }): Promise<string | undefined>
  /** Resolves with true if the conversation has accepted the instruction. */
  onInstruction(tabID: string, documentID: string, instruction: unknown): Promise<boolean>
  /** Called with the text of a page that has to be closed, but could not save. */
  onUnsaved(title: string, text: string): Promise<void>
}

/** The minimum time between new tabs. A page that opens hundreds of them would block the app's page. */
const OPEN_PAUSE_MS = 500

export function createWindowTabs(window: BrowserWindow, input: WindowTabsInput) {
  const stage = stageOf(window)
  /** By tab id. A page that is open in several conversations has several ids. */
  const pages = new Map<string, TabPage>()
  /**
   * Pages that were open when the app's page was reloaded. A new tab for the same target reuses them with unsaved
   * changes.
   */
  const orphans = new Set<TabPage>()
  /** The tab that was activated last. */
  let currentID = ""
  let openedAt = 0

  const all = () => [...new Set([...pages.values(), ...orphans])]
  const idsOf = (page: TabPage) => [...pages.keys()].filter((id) => pages.get(id) === page)
  const isShown = (page: TabPage) => stage.holds(page.view)

  async function open(tabInput: NativeTab, bounds: PageBounds, labelsInput: TabLabels) {
    const tab = parseTab(tabInput)
    const labels = parseLabels(labelsInput)
    const known = pages.get(tab.id) ?? reusePage(tab)
    if (known) {
      known.labels = labels
      input.emit({ tabID: tab.id, patch: known.state })
      return activate(tab.id, bounds)
    }
    // Hides the last tab's page while the new one is prepared.
    stage.hide("tab")
    const claim = claimFor(tab.id, bounds)
    const prepared = await input.prepare()
    if (!claim.isCurrent()) return false
    const page = createPage(tab, { ...prepared, labels })
    pages.set(tab.id, page)
    const isPlaced = positionPage(page, claim)
    page.load()
    return isPlaced
  }

  function activate(id: string, bounds: PageBounds) {
    const claim = claimFor(id, bounds)
    const page = pages.get(id)
    if (page) return positionPage(page, claim)
    stage.hide("tab")
    return false
  }

  function claimFor(id: string, bounds: PageBounds) {
    const claim = stage.claim("tab", bounds)
    currentID = id
    return claim
  }

  function positionPage(page: TabPage, claim: Claim) {
    const wasShown = isShown(page)
    if (!claim.place(page.view, () => input.onDocument(undefined))) return false
    input.onDocument(page.documentID())
    if (!wasShown) page.refreshCanvas()
    return true
  }

  function reusePage({ id, module, targetID }: CheckedTab) {
    const page = targetID && all().find((page) => page.module === module && page.state.targetID === targetID)
    if (!page) return undefined
    orphans.delete(page)
    pages.set(id, page)
    return page
  }

  function createPage(tab: CheckedTab, prepared: Pick<TabPageInput, "products" | "partition" | "labels">) {
    const { module } = tab
    const page: TabPage = createTabPage(tab, {
      ...prepared,
      onChange: (patch) => idsOf(page).forEach((tabID) => input.emit({ tabID, patch })),
      onOpen(targetID, title) {
        if (!isShown(page) || Date.now() - openedAt < OPEN_PAUSE_MS) return
        openedAt = Date.now()
        input.emit({ tabID: currentID, open: { module, targetID, ...(title && { title }) } })
      },
      async onNavigate(targetID) {
        if (isShown(page)) input.onDocument(page.documentID())
        const title = targetID && (await input.titleOf({ module, targetID }))
        if (title && page.state.targetID === targetID) page.change({ title })
      },
      onInstruction: async (documentID, instruction) =>
        isShown(page) && input.onInstruction(currentID, documentID, instruction),
      onClose(wasRequested) {
        if (isShown(page)) stage.hide("tab")
        for (const tabID of idsOf(page)) {
          pages.delete(tabID)
          if (!wasRequested) input.emit({ tabID, patch: { dirty: false, loading: false, failed: true } })
        }
        orphans.delete(page)
      }
    })
    wireContextMenu(window, page.view.webContents)
    if (module === "writing") registerWritingThemeView(window, page.view.webContents, prepared.products.urls.lambrek)
    return page
  }

  async function close(id: string, discard: boolean) {
    const page = pages.get(id)
    if (!page) return true
    if (idsOf(page).length > 1) {
      pages.delete(id)
      if (currentID === id) stage.hide("tab")
      return true
    }
    if (!discard && page.state.dirty && !(await page.save())) return false
    return page.close(discard)
  }

  window.webContents.on("did-start-navigation", ({ isMainFrame, isSameDocument }) => {
    if (!isMainFrame || isSameDocument) return
    for (const page of pages.values()) orphans.add(page)
    pages.clear()
  })

  return {
    open,
    activate,
    close,
    keep: (id: string) => pages.get(id)?.stopSaving(),
    resize(id: string, bounds: PageBounds) {
      if (currentID === id) stage.resize("tab", bounds)
    },
    hide: () => stage.hide("tab"),
    refresh: async (id: string) => pages.get(id)?.refresh(),
    /** Whether this document is visible in this tab. */
    isCurrent(id: string, documentID: string) {
      const page = id === currentID ? pages.get(id) : undefined
      return page !== undefined && isShown(page) && !page.state.failed && page.documentID() === documentID
    },

    /** Saves all pages before they are closed. Returns undefined if there are no unsaved changes. */
    save(timeoutMs: number) {
      const unsaved = all().filter((page) => page.state.dirty)
      const saveOrKeepText = async (page: TabPage) => {
        if (!(await page.save(timeoutMs))) await input.onUnsaved(page.name(), await page.readText())
      }
      return unsaved.length > 0 ? Promise.all(unsaved.map(saveOrKeepText)) : undefined
    },
    /** Closes all pages without saving, and cancels opening new ones. */
    closeAll() {
      stage.hide("tab")
      return Promise.all(all().map((page) => page.close(true)))
    }
  }
}
