// The handlers for requests about the native views above the app's page.

import type { BrowserWindow } from "electron"
import type { VIEWS_REQUESTS } from "#common/bridge/views.ts"
import type { Caller, Handlers } from "#desktop/shell/bridge/register.ts"
import type { DesktopRuntime } from "#desktop/workbench/runtime.ts"
import { createProjectManager, type ProjectManager } from "#desktop/workbench/view/manager.ts"
import { stageOf } from "#desktop/workbench/view/stage.ts"
import { createWindowProducts, type WindowProducts } from "#desktop/workbench/view/window.ts"
import type { WritingViews } from "#desktop/workbench/writing/view.ts"

interface Views {
  products: WindowProducts
  manager: ProjectManager
}

export function viewOperations(pendingRuntime: Promise<DesktopRuntime>, writing: WritingViews) {
  const windows = new Map<BrowserWindow, Views>()

  function viewsOf(window: BrowserWindow, runtime: DesktopRuntime) {
    const known = windows.get(window)
    if (known) return known
    const views = {
      products: createWindowProducts(window, runtime, writing),
      manager: createProjectManager(window, runtime)
    }
    windows.set(window, views)
    window.once("closed", () => windows.delete(window))
    return views
  }

  const serve =
    <Values extends unknown[], Answer>(operation: (views: Views, ...values: Values) => Answer | Promise<Answer>) =>
    async ({ window }: Pick<Caller, "window">, ...values: Values): Promise<Answer> => {
      const runtime = await pendingRuntime
      if (window.isDestroyed()) throw new Error("The window has closed")
      return operation(viewsOf(window, runtime), ...values)
    }

  async function closeViews() {
    for (const { products, manager } of windows.values()) {
      products.closeAll()
      manager.hide()
    }
  }
  pendingRuntime.then(
    (runtime) => runtime.beforeSwitch.add(closeViews),
    () => "reported when the agent server starts"
  )

  return {
    "quorvel.show": serve(({ products }, location, bounds) => products.show(location, bounds)),
    "quorvel.hide": serve(({ products }) => products.hide()),
    "quorvel.resize": serve(({ products }, bounds) => products.resize(bounds)),
    "quorvel.navigate": serve(({ products }, action) => products.navigate(action)),
    "quorvel.occlude": ({ window }, active, readyID) => stageOf(window).occlude(active, readyID),
    "quorvel.focusView": ({ window }) => stageOf(window).focus(),

    "quorvel.scholarPreview": serve(({ products }, preview) => products.showRoundtable(preview)),
    "quorvel.scholarInterject": serve(({ products }, ...interjection) => products.interject(...interjection)),

    "quorvel.writing.close": serve(({ products }) => products.closeWriting()),
    "quorvel.writing.refresh": serve(({ products }, documentID) => products.refreshWriting(documentID)),
    "quorvel.writing.toolbar": serve(({ products }, expanded) => products.showToolbar(expanded)),

    "quorvel.projectManager.show": serve(({ manager }, ...asked) => manager.show(...asked)),
    "quorvel.projectManager.resize": serve(({ manager }, bounds) => manager.resize(bounds)),
    "quorvel.projectManager.hide": serve(({ manager }) => manager.hide())
  } satisfies Pick<Handlers, keyof typeof VIEWS_REQUESTS>
}
