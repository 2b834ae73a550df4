// Watches the writing product's view in each window: which document it shows, and whether it requests to be closed.
// Pages in tabs are handled by `tabs/`.

import type { BrowserWindow, WebContents } from "electron"
import type { SidebarLabels } from "#common/bridge/tabs.ts"
import type { WritingSelectionState } from "#common/bridge/writing.ts"
import { recordOf } from "#common/json.ts"
import { type ProductLocation, productURL, type ProductURLs } from "#common/product.ts"
import { pushEvent } from "#desktop/shell/bridge/push-event.ts"
import { logFailure } from "#desktop/shell/log/log.ts"
import { onDocumentLoaded } from "#desktop/workbench/view/embedded.ts"
import { adaptWritingPage } from "#desktop/workbench/writing-page/adapt.ts"
import { isLambrekEmbeddedSurface, lambrekDocumentID } from "#desktop/workbench/writing-page/address.ts"
import { createWritingSelection } from "#desktop/workbench/writing-page/selection/tracker.ts"
import type { writingOperations } from "#desktop/workbench/writing/operations.ts"

export type WritingViews = ReturnType<typeof createWritingViews>

interface WritingView {
  page?: WebContents
  /** Whether the app adapts the page. False for the sign-in pages. */
  isSurface?: () => boolean
  labels?: SidebarLabels
  state?: WritingSelectionState
}

const MAX_LABEL_LENGTH = 100

/** The caller for operations that no page has requested, so there is no page token to check. */
const INTERNAL_CALLER = { folder: () => "" }

export function createWritingViews(operations: ReturnType<typeof writingOperations>) {
  const windows = new WeakMap<BrowserWindow, WritingView>()
  /** The window whose page has navigated last. */
  let currentWindow: BrowserWindow | undefined

  function viewOf(window: BrowserWindow) {
    const view = windows.get(window) ?? {}
    windows.set(window, view)
    return view
  }

  const selection = createWritingSelection({
    async load(documentID) {
      const answer = await operations["quorvel.writing.document"](INTERNAL_CALLER, documentID)
      return answer.ok ? answer.value : undefined
    },
    select: async (documentID) => (await operations["quorvel.writing.select"](INTERNAL_CALLER, documentID)).ok,
    publish(state) {
      if (!currentWindow || currentWindow.isDestroyed()) return
      viewOf(currentWindow).state = state
      pushEvent(currentWindow, "bridge.onWritingState", state)
    }
  })

  function select(window: BrowserWindow, documentID: string | undefined) {
    currentWindow = window
    selection.update(documentID)
  }

  const adaptLoaded = (page: WebContents, labels: SidebarLabels) =>
    void adaptWritingPage(page, labels).catch(logFailure("lambrek-layout", "workspace adaptation failed"))

  return {
    /** Watches a new page of the writing product. `close` is called when the page requests it. */
    watch(window: BrowserWindow, page: WebContents, { urls, close }: { urls: ProductURLs; close: () => void }) {
      const view = viewOf(window)
      view.page = page
      view.isSurface = () => isLambrekEmbeddedSurface(page.getURL(), urls.lambrek, isAdmitted)
      /** Whether the page had "embed=1" in its address before. The product can drop it later. */
      let isAdmitted = false
      let shownURL: string | undefined

      const asksToClose = (url: string) =>
        isLambrekEmbeddedSurface(url, urls.lambrek, isAdmitted) && new URL(url).searchParams.get("qv-close") === "1"

      function handleNavigation() {
        const url = page.getURL()
        if (url === shownURL) return
        shownURL = url
        select(window, lambrekDocumentID(url, urls.lambrek, isAdmitted))
      }

      page.on("did-start-navigation", ({ url, isMainFrame, isSameDocument }) => {
        if (!isMainFrame || isSameDocument) return
        isAdmitted ||= isLambrekEmbeddedSurface(url, urls.lambrek)
        if (asksToClose(url)) return close()
        shownURL = undefined
        select(window, undefined)
      })
      page.on("did-navigate-in-page", (_event, url, isMainFrame) => {
        if (!isMainFrame) return
        if (asksToClose(url)) close()
        else handleNavigation()
      })
      onDocumentLoaded(page, () => {
        handleNavigation()
        if (view.labels && view.isSurface?.()) adaptLoaded(page, view.labels)
      })
      page.once("destroyed", () => {
        if (view.page === page) delete view.page
        if (currentWindow === window) select(window, undefined)
      })
    },

    /** Sets the labels for the buttons in the window's page, and returns the last state. */
    configure(window: BrowserWindow, labels: SidebarLabels) {
      const view = viewOf(window)
      view.labels = parseLabels(labels)
      if (view.page && view.isSurface?.()) adaptLoaded(view.page, view.labels)
      return view.state
    },

    /** Loads the requested document again if the user has opened another one in the page. */
    returnToDocument(window: BrowserWindow, urls: ProductURLs, location: ProductLocation) {
      const { page } = viewOf(window)
      if (location.id !== "lambrek" || !page || page.isLoadingMainFrame()) return
      const url = productURL(urls, location)
      const wanted = lambrekDocumentID(url, urls.lambrek)
      if (!wanted || wanted === lambrekDocumentID(page.getURL(), urls.lambrek, true)) return
      page.loadURL(url).catch(logFailure("lambrek-layout", "failed to return to a document"))
    }
  }
}

function parseLabels(labels: unknown): SidebarLabels {
  const { title, expand, collapse, back, tools } = recordOf(labels)
  const isLabel = (value: unknown): value is string =>
    typeof value === "string" && value !== "" && value.length <= MAX_LABEL_LENGTH
  if (!isLabel(title) || !isLabel(expand) || !isLabel(collapse) || !isLabel(back))
    throw new Error("Invalid sidebar labels")
  return { title, expand, collapse, back, ...(isLabel(tools) && { tools }) }
}
