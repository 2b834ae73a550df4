// Keeps a tab on its own document or project. Another one gets a tab of its own, and the rest of the web none.

import type { WebContents } from "electron"
import type { ProductSettings } from "#common/product.ts"
import { type NativeModule, targetOf } from "#desktop/workbench/tabs/target.ts"
import { productNavigation } from "#desktop/workbench/view/navigation.ts"

/**
 * `shown` is a function because the tab's target is asked for at each navigation, not once.
 */
interface Guarded {
  products: ProductSettings
  module: NativeModule
  shown: () => string | undefined
  onOpen: (targetID: string) => void
}

export function keepInProduct(page: WebContents, { products, module, shown, onOpen }: Guarded) {
  const isAllowed = (address: string) => productNavigation(address, products) === "embed"
  // Undefined means either the tab's own target or no target at all, so the caller must still
  // check `isAllowed`.
  const otherTarget = (address: string) => {
    const targetID = targetOf(products.urls, module, address)
    return targetID === shown() ? undefined : targetID
  }

  page.on("will-navigate", (event) => {
    const targetID = otherTarget(event.url)
    // Another target is stopped here even if its address is allowed, because `onOpen` takes it
    // over.
    if (targetID || !isAllowed(event.url)) event.preventDefault()
    if (targetID) onOpen(targetID)
  })
  page.on("will-redirect", (event) => {
    if (event.isMainFrame && !isAllowed(event.url)) event.preventDefault()
  })
  // No window is ever created. A target goes to `onOpen`, even the one this tab shows, and other
  // addresses are dropped.
  page.setWindowOpenHandler(({ url }) => {
    const targetID = targetOf(products.urls, module, url)
    if (targetID) onOpen(targetID)
    return { action: "deny" }
  })
}
