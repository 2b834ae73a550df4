// The page of a web product in a window. It is kept while it is hidden.

import { type Session, WebContentsView } from "electron"
import type { ProductViewState } from "#common/bridge/views.ts"
import type { ProductID, ProductSettings } from "#common/product.ts"
import { openExternally } from "#desktop/shell/files/open.ts"
import { logFailure, write } from "#desktop/shell/log/log.ts"
import type { KnowledgeSource } from "#desktop/workbench/injected/contract.ts"
import { EMBEDDED_PREFERENCES, ERROR_ABORTED, onDocumentLoaded } from "#desktop/workbench/view/embedded.ts"
import { insertStyles, runInWorld } from "#desktop/workbench/view/inject.ts"
import { closesKnowledgeSource, knowledgeSource, waitKnowledge } from "#desktop/workbench/view/knowledge.ts"
import { productNavigation } from "#desktop/workbench/view/navigation.ts"
import { discardPage } from "#desktop/workbench/view/protocol.ts"
import { layOutWritingView } from "#desktop/workbench/writing-page/view.ts"

export type ProductPage = ReturnType<typeof createProductPage>

interface ProductPageInput {
  products: ProductSettings
  partition: Session
  onState(state: ProductViewState): void
  /** Called when the page has loaded, so that scripts can change it. */
  onReady(): void
}

export function createProductPage(id: ProductID, { products, partition, onState, onReady }: ProductPageInput) {
  const view = new WebContentsView({
    webPreferences: {
      session: partition,
      ...EMBEDDED_PREFERENCES
    }
  })
  const page = view.webContents
  let state: ProductViewState = { id, loading: true, failed: false, canGoBack: false }
  /** The address that the app has requested last. The user may have navigated since. */
  let requestedAddress = ""

  const source = () => (id === "chat" ? knowledgeSource(requestedAddress) : undefined)
  const isEmbedded = (address: string) => productNavigation(address, products) === "embed"

  function update(change: Partial<ProductViewState>) {
    if (page.isDestroyed()) return
    state = { ...state, ...change, canGoBack: page.navigationHistory.canGoBack() }
    onState(state)
  }

  /** Hides the view until it has a document again, so that the app's error message is visible. */
  function fail() {
    view.setVisible(false)
    update({ loading: false, failed: true })
  }

  function load(address: string) {
    requestedAddress = address
    if (source()) view.setVisible(false)
    // Going back must not lead to a page that says that the roundtable is still running.
    const opening = showsRunningRoundtable(page.getURL())
      ? page.mainFrame.executeJavaScript(`location.replace(${JSON.stringify(address)})`)
      : page.loadURL(address)
    // Errors are handled by the "did-fail-load" event.
    opening.catch(() => {})
  }

  /**
   * Shows the page again as the user has left it, or loads it if another address is requested. Returns whether it
   * loads.
   */
  function reopen(address: string) {
    update({ closeRequested: false })
    const needsLoad = address !== requestedAddress || state.failed
    if (needsLoad) load(address)
    return needsLoad
  }

  function reload() {
    if (state.failed) load(requestedAddress)
    else page.reload()
  }

  const requestClose = () => update({ loading: false, closeRequested: true })

  /** Closes a knowledge page. It will be loaded again when it is shown the next time. */
  function closeKnowledgePage() {
    requestedAddress = ""
    view.setVisible(false)
    requestClose()
  }

  function guard(event: Electron.Event, url: string) {
    const isCloseRequest = source() && closesKnowledgeSource(requestedAddress, url)
    if (isCloseRequest || !isEmbedded(url)) event.preventDefault()
    if (isCloseRequest) closeKnowledgePage()
  }
  page.on("will-navigate", (event) => guard(event, event.url))
  page.on("will-redirect", (event) => event.isMainFrame && guard(event, event.url))
  page.on("did-navigate-in-page", (_event, url, isMainFrame) => {
    if (!isMainFrame) return
    if (source() && closesKnowledgeSource(requestedAddress, url)) closeKnowledgePage()
    // Nothing is loaded, but the page can go back now.
    else update({})
  })
  page.setWindowOpenHandler(({ url }) => {
    const target = productNavigation(url, products)
    if (target === "embed") page.loadURL(url).catch(() => {})
    if (target === "external") void openExternally(url)
    return { action: "deny" }
  })

  page.on("did-start-loading", () => {
    if (!source()) update({ loading: true, failed: false })
  })
  page.on("did-navigate", () => {
    if (!source()) view.setVisible(true)
  })
  page.on("did-stop-loading", () => {
    if (!source()) update({ loading: false })
    onReady()
  })
  page.on("did-start-navigation", ({ isMainFrame, isSameDocument }) => {
    if (!isMainFrame || isSameDocument || !source()) return
    view.setVisible(false)
    update({ loading: true, failed: false })
  })
  page.on("did-fail-load", (_event, code, _reason, _url, isMainFrame) => {
    if (isMainFrame && code !== ERROR_ABORTED) fail()
  })
  page.on("render-process-gone", fail)
  // The page has closed itself. The app can then request a new one.
  page.once("destroyed", () => onState({ ...state, loading: false, failed: true }))
  onDocumentLoaded(page, () => void adapt().catch(logFailure("view", "failed to adapt a product's page")))

  /** Must be called after each load, because style sheets and scripts are lost with the document. */
  async function adapt() {
    const { origin, pathname } = new URL(page.getURL())
    // The page may be a sign-in page, which must not be changed.
    if (origin !== new URL(products.urls[id]).origin) return
    if (id === "lambrek") return layOutWritingView(page)
    if (id === "orrinford") return void (await insertStyles(page, "review"))

    await insertStyles(page, pathname === "/subscription/requests" ? "expo" : "scholar")
    const kind = source()
    if (kind && !(await prepare(kind))) return
    if (pathname === "/subscription/requests") await runInWorld(page, "knowledge", "knowledge-close")
    if (pathname !== "/scholar/roundtable") return
    await runInWorld(page, "knowledge", "roundtable-notice")
    // The notice moves the header, so the roundtable has to be positioned again.
    onReady()
  }

  async function prepare(kind: KnowledgeSource) {
    const address = requestedAddress
    const isWanted = () => !page.isDestroyed() && requestedAddress === address
    const isReady = await waitKnowledge(page, kind, isWanted)
    write("knowledge", "source ready", { source: kind, ready: isReady })
    if (!isWanted()) return false
    if (!isReady) fail()
    else {
      view.setVisible(true)
      update({ loading: false, failed: false })
    }
    return isReady
  }

  return {
    view,
    load,
    reopen,
    requestClose,
    address: () => requestedAddress,
    navigate(action: unknown) {
      if (action === "back" && page.navigationHistory.canGoBack()) page.navigationHistory.goBack()
      if (action === "reload") reload()
      if (action === "home") load(products.urls[id])
    },
    end: () => discardPage(page)
  }
}

const showsRunningRoundtable = (address: string) => URL.parse(address)?.searchParams.get("agent_running") === "1"
