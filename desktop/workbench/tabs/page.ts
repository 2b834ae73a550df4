// A product's page as it runs in a tab.

import { join } from "node:path"
import { type Session, WebContentsView } from "electron"
import type { NativeTabState, TabLabels } from "#common/bridge/tabs.ts"
import type { ProductSettings } from "#common/product.ts"
import { recordOf, textOf } from "#desktop/cloud/answer.ts"
import { write } from "#desktop/shell/log/log.ts"
import { within } from "#desktop/shell/within.ts"
import { FROM_PAGE, TARGET_ARGUMENT, TO_PAGE } from "#desktop/workbench/injected/bridge/messages.ts"
import { keepInProduct } from "#desktop/workbench/tabs/guard.ts"
import { createSaving } from "#desktop/workbench/tabs/saving.ts"
import { addressOf, type CheckedTab, isProductPage, isTargetID, targetOf } from "#desktop/workbench/tabs/target.ts"
import { ABORTED, EMBEDDED } from "#desktop/workbench/view/embedded.ts"
import { insertStyles } from "#desktop/workbench/view/inject.ts"
import { evaluateInWorld } from "#desktop/workbench/view/protocol.ts"
import { adaptWritingPage, refreshWritingPage } from "#desktop/workbench/writing-page/adapt.ts"

export type TabPage = ReturnType<typeof createTabPage>

export interface TabPageInput {
  products: ProductSettings
  partition: Session
  labels: TabLabels
  onChange(change: Partial<NativeTabState>): void
  /** The page asks for another target of its product. */
  onOpen(targetID: string, title?: string): void
  /** The page has moved within its product. */
  onArrive(targetID: string | undefined): void
  /** Answers whether the conversation has taken the instruction. */
  onInstruction(documentID: string, instruction: unknown): Promise<boolean>
  /** `isAsked` is false for a page that has closed itself. */
  onGone(isAsked: boolean): void
}

/** The error itself names the address, whose query may hold a token. */
const failed = (doing: string) => () => write("tabs", `failed to ${doing} a product's page`, undefined, "warn")
const MAX_TITLE_LENGTH = 200
const SAVE_LIMIT_MS = 300_000
const READ_LIMIT_MS = 1000
/** What can be edited, as plain text. A field within another is read with it. */
const EDITED_TEXT = `Array.from(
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
      ...EMBEDDED
    }
  })
  const page = view.webContents
  const saving = createSaving(page)
  let isClosing = false

  /** On its way through the sign-in pages it speaks for no product. */
  const isAtHome = () => isProductPage(products.urls, module, page.getURL())
  const shownTarget = () => targetOf(products.urls, module, page.getURL())
  const documentID = () => (module === "writing" ? shownTarget() : undefined)

  page.on("did-start-loading", () => change({ loading: true, failed: false }))
  page.on("did-stop-loading", () => change({ loading: false }))
  page.on(
    "did-fail-load",
    (_event, code, _reason, _url, isMainFrame) => void (isMainFrame && code !== ABORTED && fail())
  )
  page.on("render-process-gone", fail)
  page.on("did-navigate", () => view.setVisible(true))
  page.on("did-navigate-in-page", (_event, _url, isMainFrame) => void (isMainFrame && arrive()))
  page.on("did-finish-load", () => void adapt().catch(failed("adapt")))
  page.on("page-title-updated", (_event, title) => {
    if (module === "review" && !state.targetID) change({ title })
  })
  page.once("destroyed", () => input.onGone(isClosing))
  keepInProduct(page, { products, module, shown: () => state.targetID, onOpen: input.onOpen })

  page.ipc.on(FROM_PAGE.state, (_, told: unknown) => {
    const { dirty, title } = recordOf(told)
    if (isAtHome() && typeof dirty === "boolean") change({ dirty })
    if (isAtHome() && typeof title === "string") change({ title: title.slice(0, MAX_TITLE_LENGTH) })
  })
  page.ipc.on(FROM_PAGE.open, (_, asked: unknown) => {
    const { targetID, title } = recordOf(asked)
    if (isAtHome() && isTargetID(targetID)) input.onOpen(targetID, textOf(title)?.slice(0, MAX_TITLE_LENGTH))
  })
  page.ipc.handle(FROM_PAGE.selectionInput, (_, instruction: unknown) => {
    const shown = documentID()
    return shown ? input.onInstruction(shown, instruction) : false
  })

  function change(next: Partial<NativeTabState>) {
    Object.assign(state, next)
    input.onChange(next)
  }

  /** Hidden until it has a document again, it leaves the region to the app's own text and button. */
  function fail() {
    saving.end()
    view.setVisible(false)
    change({ loading: false, failed: true })
  }

  function arrive() {
    if (!isAtHome()) return
    const targetID = shownTarget()
    // A writing tab keeps its document while the product shows its list of them.
    const hasMoved = targetID !== state.targetID && (targetID || module === "review")
    if (hasMoved) change({ targetID, title: undefined })
    input.onArrive(targetID)
  }

  /** Style sheets and scripts go with the document, so this runs after every load. */
  async function adapt() {
    if (!isAtHome()) return
    arrive()
    if (module === "review") return void (await insertStyles(page, "review"))
    page.send(TO_PAGE.labels, self.labels)
    await adaptWritingPage(page, self.labels)
    await insertStyles(page, "writing-tab")
  }

  /** A failure reaches the tab by the page's events. */
  function load() {
    change({ loading: true, failed: false, dirty: false })
    page.loadURL(addressOf(products.urls, { module, targetID: state.targetID })).catch(failed("load"))
  }

  const self = {
    module,
    view,
    state: state as Readonly<NativeTabState>,
    /** New ones reach the page with its next document. */
    labels: input.labels,
    documentID,
    change,

    load,

    /** For a page that comes into view again. */
    catchUp() {
      const shown = documentID()
      if (shown && !state.loading && !state.failed) refreshWritingPage(page, shown, true).catch(failed("refresh"))
    },

    async refresh() {
      // What is on its way is new.
      if (page.isDestroyed() || state.loading) return
      // What stands in the page now is the browser's own words.
      if (state.failed) return load()
      const needsReload =
        module === "review" || !state.targetID || (await refreshWritingPage(page, state.targetID)) === "legacy"
      if (needsReload && !state.dirty) page.reload()
    },

    /** True when the page has saved everything. What she has typed while it did is saved after it. */
    async save(limitMs = SAVE_LIMIT_MS) {
      const end = Date.now() + limitMs
      return (await saving.save(limitMs)) && (!state.dirty || saving.save(end - Date.now()))
    },

    name: () => state.title || page.getTitle(),

    /** Her text as it stands, or nothing when the page answers no more. */
    async readText() {
      if (page.isDestroyed() || page.isCrashed()) return ""
      const reading = evaluateInWorld<string>(page, "writing", EDITED_TEXT)
      const isRead = await within(READ_LIMIT_MS, reading).catch(failed("read"))
      return isRead ? await reading : ""
    },

    /** Whoever waits for it is told that nothing was saved. */
    stopSaving: saving.end,

    /** False when the page objects, which it can't when its changes are discarded. */
    async close(discard: boolean) {
      if (page.isDestroyed()) return true
      const outcome = Promise.withResolvers<boolean>()
      page.once("destroyed", () => outcome.resolve(true)).once("will-prevent-unload", () => outcome.resolve(false))
      isClosing = true
      page.close({ waitForBeforeUnload: !discard && !page.isCrashed() })
      return (isClosing = await outcome.promise)
    }
  }
  return self
}
