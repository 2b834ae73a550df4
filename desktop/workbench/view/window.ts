// The pages of the web products in a window, and the roundtable of the agent that is shown in one of them.

import type { BrowserWindow } from "electron"
import type { PageBounds } from "#common/bridge/occlusion.ts"
import type { InterjectionAnswer } from "#common/bridge/views.ts"
import { isUUID, recordOf } from "#common/json.ts"
import { isProductID, type ProductID, type ProductLocation, productURL } from "#common/product.ts"
import { pushEvent } from "#desktop/shell/bridge/push-event.ts"
import { write } from "#desktop/shell/log/log.ts"
import { wireContextMenu } from "#desktop/shell/menu/context.ts"
import type { ScholarPreview } from "#desktop/workbench/injected/contract.ts"
import { signedInAccount } from "#desktop/workbench/operations/account.ts"
import type { DesktopRuntime } from "#desktop/workbench/runtime.ts"
import { runInWorld } from "#desktop/workbench/view/inject.ts"
import { createProductPage, type ProductPage } from "#desktop/workbench/view/product.ts"
import { readScholarPreview } from "#desktop/workbench/view/scholar.ts"
import { isViewAlive, stageOf } from "#desktop/workbench/view/stage.ts"
import { refreshWritingPage } from "#desktop/workbench/writing-page/adapt.ts"
import { lambrekDocumentID } from "#desktop/workbench/writing-page/address.ts"
import { registerWritingThemeView } from "#desktop/workbench/writing-page/theme.ts"
import { showWritingToolbar } from "#desktop/workbench/writing-page/view.ts"
import type { WritingViews } from "#desktop/workbench/writing/view.ts"

export type WindowProducts = ReturnType<typeof createWindowProducts>

const MAX_INTERJECTION_LENGTH = 2000

/**
 * Keeps one page for each product of this window and the last reported roundtable. The stage
 * decides which page is visible. Hiding a page doesn't close it, so a later `show` finds it again;
 * `closeAll` ends them all.
 */
export function createWindowProducts(window: BrowserWindow, runtime: DesktopRuntime, writing: WritingViews) {
  const { products, partition, adoption, client } = runtime
  const stage = stageOf(window)
  // Can still contain pages whose view has been destroyed. Look them up with `livePage`;
  // `createPage` replaces a dead entry.
  const pages = new Map<ProductID, ProductPage>()
  /** The last reported roundtable, with the address of the page that shows it. */
  let scholar: { address: string; userID: string | undefined; preview: ScholarPreview } | undefined

  const livePage = (id: ProductID) => {
    const page = pages.get(id)
    return page && isViewAlive(page.view) ? page : undefined
  }
  // Undefined too while the stage holds a view of another kind, such as a tab.
  const visiblePage = () => [...pages.values()].find(({ view }) => stage.holds(view))

  // Returns false if a newer claim, `hide` or a reload of the app's page has ended the claim
  // during the sign-in check. No page is created or loaded then.
  async function show(location: ProductLocation, bounds: PageBounds) {
    const { id } = recordOf(location)
    if (runtime.isBusy() || !isProductID(id)) throw new Error("Invalid product")
    const address = productURL(products.urls, location)
    // Hides another product while the sign-in is confirmed.
    if (visiblePage() !== livePage(id)) stage.hide("product")
    // Claimed before the first `await`, so that `resize` already reaches the new region and the
    // latest of several overlapping calls wins.
    const claim = stage.claim("product", bounds)
    if (!(await signedInAccount(runtime))) throw new Error("Login required")
    if (!claim.isCurrent()) return false

    // Looked up only after the `await`, because the page can be created or destroyed in the
    // meantime.
    const known = livePage(id)
    const page = known ?? createPage(id)
    // A new view is placed before it loads: `place` sees that it has no URL yet, and sets the zoom
    // again after the first navigation.
    const isPlaced = claim.place(page.view)
    if (!known) page.load(address)
    else if (!known.reopen(address)) writing.returnToDocument(window, products.urls, location)
    void updateRoundtable()
    return isPlaced
  }

  function createPage(id: ProductID) {
    const page: ProductPage = createProductPage(id, {
      products,
      partition,
      // `page` is assigned only when `createProductPage` returns, so this callback must not run
      // during that call. States of a page that isn't placed are dropped.
      onState: (state) => stage.holds(page.view) && pushEvent(window, "quorvel.subscribe", state),
      onReady: () => void updateRoundtable()
    })
    const { webContents } = page.view
    wireContextMenu(window, webContents)
    registerWritingThemeView(window, webContents, products.urls.lambrek)
    if (id === "lambrek") writing.watch(window, webContents, { urls: products.urls, close: closeWriting })
    pages.set(id, page)
    return page
  }

  // Does nothing unless the writing page is the placed one, so a late call can't hide another
  // product.
  function closeWriting() {
    const page = visiblePage()
    if (!page || page !== livePage("lambrek")) return
    page.requestClose()
    stage.hide("product")
  }

  // Ignores a report that can't be read or whose path doesn't fit. With the conversation "abc",
  // "/chat/abc" is accepted and "/chat/abd" is not.
  async function showRoundtable(value: unknown) {
    const { path } = recordOf(value)
    const preview = readScholarPreview(value)
    if (!preview || typeof path !== "string") return
    const address = productURL(products.urls, { id: "chat", path })
    if (!path.startsWith("/scholar/roundtable") && path !== `/chat/${preview.conversation_id}`) return
    // Remembers the account at the time of the report, which `interject` compares with the current
    // one.
    scholar = { address, userID: adoption.current()?.userID, preview }
    await updateRoundtable()
  }

  /** Shows the roundtable if its page is loaded. One that has ended is removed from any page. */
  async function updateRoundtable() {
    const chat = livePage("chat")
    if (!scholar || !chat) return
    const isUnderWay = scholar.preview.status === "running" || scholar.preview.status === "pending"
    if (isUnderWay && chat.address() !== scholar.address) return
    const page = chat.view.webContents
    // Skipped while the page loads, because the new document would lose the preview; `onReady`
    // calls this function again. An address that can't be parsed counts as a foreign origin.
    if (page.isLoadingMainFrame() || URL.parse(page.getURL())?.origin !== new URL(products.urls.chat).origin) return
    await runInWorld(page, "scholar", "scholar-preview", scholar.preview).catch((error: unknown) =>
      write("scholar-preview", "display update failed", { error }, "warn")
    )
  }

  // Sends a message to the running roundtable. Refused input gives the same answer as a refusal by
  // the service, but a failed request rejects.
  async function interject(conversationID: string, text: string, messageID: string): Promise<InterjectionAnswer> {
    const userID = adoption.current()?.userID
    // Without a roundtable, these are all undefined and `isRunning` is falsy.
    const { run_id, status, conversation_id } = scholar?.preview ?? {}
    const isRunning = run_id && status === "running" && conversation_id === conversationID
    // Without the first check, two missing user IDs would count as the same account.
    const isOwn = userID !== undefined && scholar?.userID === userID
    // The length counts before trimming: 1,999 letters with a space at each end make 2,001 and are
    // refused.
    const isValidText = typeof text === "string" && text.trim() !== "" && text.length <= MAX_INTERJECTION_LENGTH
    if (!isRunning || !isOwn || !isValidText || !isUUID(messageID)) return { accepted: false, queued: false }
    const interjection = { run_id, text: text.trim(), msg_id: messageID }
    const answer = recordOf(await client.ecosystem("scholar.interject", interjection, { userID }))
    // Reads the answer from `data` if there is one, otherwise from the top level. Values other
    // than `true` count as false.
    const { accepted, queued } = recordOf(answer["data"] ?? answer)
    return { accepted: accepted === true, queued: queued === true }
  }

  async function refreshWriting(documentID: string) {
    const page = livePage("lambrek")?.view.webContents
    const address = page?.getURL() ?? ""
    // The `true` admits addresses without "embed=1". A page that shows another document is left
    // alone.
    if (!page || !documentID || lambrekDocumentID(address, products.urls.lambrek, true) !== documentID) return
    const outcome = await refreshWritingPage(page, documentID)
    // The page can navigate during the refresh, so it is reloaded only if it still has the same
    // address.
    if (outcome === "legacy" && !page.isDestroyed() && page.getURL() === address) page.reload()
  }

  function closeAll() {
    scholar = undefined
    stage.hide("product")
    for (const page of pages.values()) page.end()
    pages.clear()
  }
  // The stage has registered its own "closed" listener earlier, so it is already reset when
  // `closeAll` runs.
  stage.onClose(closeAll)

  return {
    show,
    hide: () => stage.hide("product"),
    resize: (bounds: PageBounds) => stage.resize("product", bounds),
    navigate: (action: unknown) => visiblePage()?.navigate(action),
    showRoundtable,
    interject,
    closeWriting,
    refreshWriting,
    async showToolbar(expanded: unknown) {
      const page = livePage("lambrek")?.view.webContents
      if (page && typeof expanded === "boolean") await showWritingToolbar(page, expanded)
    },
    closeAll
  }
}
