// The page of a web product in a tab.

import { join } from "node:path"
import { type Session, type WebContents, WebContentsView } from "electron"
import type { NativeTabState, TabLabels } from "#common/bridge/tabs.ts"
import { optionalText, recordOf } from "#common/json.ts"
import type { ProductSettings } from "#common/product.ts"
import { write } from "#desktop/shell/log/log.ts"
import { resolvesWithin } from "#desktop/shell/resolves-within.ts"
import { FROM_PAGE, TARGET_ARGUMENT, TO_PAGE } from "#desktop/workbench/injected/bridge/messages.ts"
import { createPageSaver } from "#desktop/workbench/tabs/saving.ts"
import {
  addressOf,
  type CheckedTab,
  isProductPage,
  isTargetID,
  type NativeModule,
  targetOf
} from "#desktop/workbench/tabs/target.ts"
import { EMBEDDED_PREFERENCES, ERROR_ABORTED, onDocumentLoaded } from "#desktop/workbench/view/embedded.ts"
import { insertStyles } from "#desktop/workbench/view/inject.ts"
import { productNavigation } from "#desktop/workbench/view/navigation.ts"
import { discardPage, evaluateInWorld } from "#desktop/workbench/view/protocol.ts"
import { adaptWritingPage, refreshWritingPage } from "#desktop/workbench/writing-page/adapt.ts"

export type TabPage = ReturnType<typeof createTabPage>

export interface TabPageInput {
  products: ProductSettings
  partition: Session
  labels: TabLabels
  onChange(change: Partial<NativeTabState>): void
  /** Called when the page wants to open another document or project. */
  onOpen(targetID: string, title?: string): void
  /** Called after a navigation within the product. */
  onNavigate(targetID: string | undefined): void
  /** Resolves with true if the conversation has accepted the instruction. */
  onInstruction(documentID: string, instruction: unknown): Promise<boolean>
  /** `wasRequested` is false if the page has closed itself. */
  onClose(wasRequested: boolean): void
}

/** Logs a failure without the error, which contains the address and can have a token. */
const logPageFailure = (action: string) => () =>
  write("tabs", `failed to ${action} a product's page`, undefined, "warn")
const MAX_TITLE_LENGTH = 200
const SAVE_TIMEOUT_MS = 300_000
const READ_TIMEOUT_MS = 1000
const CLOSE_TIMEOUT_MS = 3000
/** Reads the text of all editable elements. Nested ones are skipped, because their text is part of the outer one. */
const READ_EDITED_TEXT = `Array.from(
  document.querySelectorAll(":read-write:not(:read-write *, input)"),
  (field) => field.value ?? field.innerText
).join("\\n\\n")`

export function createTabPage({ module, targetID, title }: CheckedTab, input: TabPageInput) {
  const { products, partition } = input
  const state: NativeTabState = { targetID, title, dirty: false, loading: true, failed: false }
  const view = new WebContentsView({
    webPreferences: {
      session: partition,
      preload: join(import.meta.dirname, "product-preload.cjs"),
      additionalArguments: [TARGET_ARGUMENT + (targetID ?? "")],
      ...EMBEDDED_PREFERENCES
    }
  })
  const page = view.webContents
  const saver = createPageSaver(page)
  let isClosing = false

  /** Whether the page shows its product. False on the sign-in pages, whose messages are ignored. */
  const showsProduct = () => isProductPage(products.urls, module, page.getURL())
  const shownTarget = () => targetOf(products.urls, module, page.getURL())
  const documentID = () => (module === "writing" ? shownTarget() : undefined)

  page.on("did-start-loading", () => change({ loading: true, failed: false }))
  page.on("did-stop-loading", () => change({ loading: false }))
  page.on(
    "did-fail-load",
    (_event, code, _reason, _url, isMainFrame) => void (isMainFrame && code !== ERROR_ABORTED && fail())
  )
  page.on("render-process-gone", fail)
  page.on("did-navigate", () => view.setVisible(true))
  page.on("did-navigate-in-page", (_event, _url, isMainFrame) => void (isMainFrame && handleNavigation()))
  onDocumentLoaded(page, () => void adapt().catch(logPageFailure("adapt")))
  page.on("page-title-updated", (_event, title) => {
    if (module === "review" && !state.targetID) change({ title })
  })
  page.once("destroyed", () => input.onClose(isClosing))
  restrictNavigation(page, { products, module, shown: () => state.targetID, onOpen: input.onOpen })

  page.ipc.on(FROM_PAGE.state, (_, message: unknown) => {
    const { dirty, title } = recordOf(message)
    if (showsProduct() && typeof dirty === "boolean") change({ dirty })
    if (showsProduct() && typeof title === "string") change({ title: title.slice(0, MAX_TITLE_LENGTH) })
  })
  page.ipc.on(FROM_PAGE.open, (_, message: unknown) => {
    const { targetID, title } = recordOf(message)
    if (showsProduct() && isTargetID(targetID)) input.onOpen(targetID, optionalText(title)?.slice(0, MAX_TITLE_LENGTH))
  })
  page.ipc.handle(FROM_PAGE.selectionInput, (_, instruction: unknown) => {
    const shown = documentID()
    return shown ? input.onInstruction(shown, instruction) : false
  })

  function change(next: Partial<NativeTabState>) {
    Object.assign(state, next)
    input.onChange(next)
  }

  /** Hides the view until it has a document again, so that the app's error message is visible. */
  function fail() {
    saver.cancel()
    view.setVisible(false)
    change({ loading: false, failed: true })
  }

  function handleNavigation() {
    if (!showsProduct()) return
    const targetID = shownTarget()
    // A writing tab keeps its document while the product shows the list of documents.
    const hasMoved = targetID !== state.targetID && (targetID || module === "review")
    if (hasMoved) change({ targetID, title: undefined })
    input.onNavigate(targetID)
  }

  /** Must be called after each load, because style sheets and scripts are lost with the document. */
  async function adapt() {
    if (!showsProduct()) return
    handleNavigation()
    if (module === "review") return void (await insertStyles(page, "review"))
    page.send(TO_PAGE.labels, self.labels)
    await adaptWritingPage(page, self.labels)
    await insertStyles(page, "writing-tab")
  }

  /** Errors are handled by the "did-fail-load" event. */
  function load() {
    change({ loading: true, failed: false, dirty: false })
    page.loadURL(addressOf(products.urls, { module, targetID: state.targetID })).catch(logPageFailure("load"))
  }

  const self = {
    module,
    view,
    state: state as Readonly<NativeTabState>,
    /** Changes take effect when the page loads its next document. */
    labels: input.labels,
    documentID,
    change,

    load,

    /** Updates the canvas of a page that becomes visible again. */
    refreshCanvas() {
      const shown = documentID()
      if (shown && !state.loading && !state.failed)
        refreshWritingPage(page, shown, true).catch(logPageFailure("refresh"))
    },

    async refresh() {
      // A page that is loading will be up to date.
      if (page.isDestroyed() || state.loading) return
      // After a failure, the page shows Chromium's error page, so reloading it would not help.
      if (state.failed) return load()
      const needsReload =
        module === "review" || !state.targetID || (await refreshWritingPage(page, state.targetID)) === "legacy"
      if (needsReload && !state.dirty) page.reload()
    },

    /** Resolves with true if everything is saved. Saves a second time if the user has typed meanwhile. */
    async save(timeoutMs = SAVE_TIMEOUT_MS) {
      const end = Date.now() + timeoutMs
      return (await saver.save(timeoutMs)) && (!state.dirty || saver.save(end - Date.now()))
    },

    name: () => state.title || page.getTitle(),

    /** Returns the user's text as it is in the page, or an empty string if the page doesn't respond. */
    async readText() {
      if (page.isDestroyed() || page.isCrashed()) return ""
      const reading = evaluateInWorld<string>(page, "writing", READ_EDITED_TEXT)
      const isRead = await resolvesWithin(READ_TIMEOUT_MS, reading).catch(logPageFailure("read"))
      return isRead ? await reading : ""
    },

    /** Cancels waiting for the page. Pending calls of `save` get false. */
    stopSaving: saver.cancel,

    /** Resolves with false if the page prevents closing, or doesn't answer. With `discard`, it isn't asked. */
    async close(discard: boolean) {
      if (page.isDestroyed()) return true
      const outcome = Promise.withResolvers<boolean>()
      page.once("destroyed", () => outcome.resolve(true)).once("will-prevent-unload", () => outcome.resolve(false))
      isClosing = true
      if (discard || page.isCrashed()) discardPage(page)
      else {
        page.close({ waitForBeforeUnload: true })
        // A page that hangs may have changes that it hasn't reported yet, so the user decides whether to discard them.
        if (!(await resolvesWithin(CLOSE_TIMEOUT_MS, outcome.promise))) outcome.resolve(false)
      }
      return (isClosing = await outcome.promise)
    }
  }
  return self
}

interface NavigationInput {
  products: ProductSettings
  module: NativeModule
  shown: () => string | undefined
  onOpen: (targetID: string) => void
}

/** Restricts the page to its document or project. Others open in new tabs, and all other sites are blocked. */
function restrictNavigation(page: WebContents, { products, module, shown, onOpen }: NavigationInput) {
  const isAllowed = (address: string) => productNavigation(address, products) === "embed"
  const otherTarget = (address: string) => {
    const targetID = targetOf(products.urls, module, address)
    return targetID === shown() ? undefined : targetID
  }

  page.on("will-navigate", (event) => {
    const targetID = otherTarget(event.url)
    if (targetID || !isAllowed(event.url)) event.preventDefault()
    if (targetID) onOpen(targetID)
  })
  page.on("will-redirect", (event) => {
    if (event.isMainFrame && !isAllowed(event.url)) event.preventDefault()
  })
  page.setWindowOpenHandler(({ url }) => {
    const targetID = targetOf(products.urls, module, url)
    if (targetID) onOpen(targetID)
    return { action: "deny" }
  })
}
