// Shows the writing product's list of documents or LaTeX projects. Its page is closed when it is hidden.

import { type BrowserWindow, WebContentsView } from "electron"
import type { PageBounds } from "#common/bridge/occlusion.ts"
import type { ManagerProduct, ManagerSelection } from "#common/bridge/views.ts"
import { pushEvent } from "#desktop/shell/bridge/push-event.ts"
import { logFailure } from "#desktop/shell/log/log.ts"
import { wireContextMenu } from "#desktop/shell/menu/context.ts"
import type { DesktopRuntime } from "#desktop/workbench/runtime.ts"
import { EMBEDDED_PREFERENCES, onDocumentLoaded } from "#desktop/workbench/view/embedded.ts"
import { insertStyles } from "#desktop/workbench/view/inject.ts"
import { discardPage } from "#desktop/workbench/view/protocol.ts"
import { managerAddress, managerSelection } from "#desktop/workbench/view/selection.ts"
import { isViewAlive, stageOf } from "#desktop/workbench/view/stage.ts"
import { registerWritingThemeView } from "#desktop/workbench/writing-page/theme.ts"

export type ProjectManager = ReturnType<typeof createProjectManager>

export function createProjectManager(window: BrowserWindow, { products, partition, isBusy }: DesktopRuntime) {
  const stage = stageOf(window)
  const home = products.urls.lambrek
  let current: { view: WebContentsView; product: ManagerProduct; address: string } | undefined

  async function show(product: ManagerProduct, bounds: PageBounds, selection?: ManagerSelection) {
    if (isBusy() || (product !== "writing" && product !== "latex")) return
    const address = managerAddress(home, product, selection)
    const selectionJson = (at: string) => JSON.stringify(managerSelection(home, at, product))
    // While the page is loading for the first time, `getURL` returns an empty string.
    const shown = current?.product === product && (current.view.webContents.getURL() || current.address)
    if (shown && selectionJson(shown) === selectionJson(address)) return stage.resize("manager", bounds)

    const view = createView(product)
    current = { view, product, address }
    view.setVisible(false)
    stage.show("manager", view, bounds, () => {
      if (current?.view === view) current = undefined
      if (isViewAlive(view)) discardPage(view.webContents)
    })
    await view.webContents.loadURL(address).catch((error: unknown) => {
      // Ignores the error if the view was replaced meanwhile.
      if (current?.view !== view) return
      stage.hide("manager")
      throw error
    })
  }

  function createView(product: ManagerProduct) {
    const view = new WebContentsView({
      webPreferences: {
        session: partition,
        ...EMBEDDED_PREFERENCES
      }
    })
    const page = view.webContents
    const isCurrent = () => current?.view === view && !page.isDestroyed()
    const hideView = () => current?.view === view && stage.hide("manager")
    function publishSelection() {
      if (!isCurrent()) return
      pushEvent(window, "quorvel.projectManager.subscribe", {
        product,
        ...managerSelection(home, page.getURL(), product)
      })
    }
    const guard = (event: Electron.Event, url: string) => {
      if (URL.parse(url)?.origin !== new URL(home).origin) event.preventDefault()
    }

    page.setWindowOpenHandler(() => ({ action: "deny" }))
    page.on("will-navigate", (event) => guard(event, event.url))
    page.on("will-redirect", (event) => event.isMainFrame && guard(event, event.url))
    page.on("did-navigate-in-page", (_event, _url, isMainFrame) => isMainFrame && publishSelection())
    onDocumentLoaded(page, async () => {
      await insertStyles(page, "manager").catch(logFailure("view", "failed to lay out the project manager"))
      if (!isCurrent()) return
      view.setVisible(true)
      publishSelection()
    })
    page.on("render-process-gone", hideView)
    page.once("destroyed", hideView)
    wireContextMenu(window, page)
    registerWritingThemeView(window, page, home)
    return view
  }

  return {
    show,
    resize: (bounds: PageBounds) => stage.resize("manager", bounds),
    hide: () => stage.hide("manager")
  }
}
