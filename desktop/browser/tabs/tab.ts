// A tab of the research browser, and its state for the panel.

import { randomUUID } from "node:crypto"
import { type LoadURLOptions, type Session, type WebContents, WebContentsView } from "electron"
import { isCnkiVerification } from "#common/research-sites.ts"
import { followInput } from "#desktop/browser/partition/permission.ts"
import { guardNavigation } from "#desktop/browser/partition/site.ts"
import { readFavicon } from "#desktop/browser/tabs/favicon.ts"
import { logFailure, write } from "#desktop/shell/log/log.ts"
import { nativeT } from "#desktop/shell/native-text.ts"
import { ERROR_ABORTED } from "#desktop/workbench/view/embedded.ts"
import { discardPage } from "#desktop/workbench/view/protocol.ts"

export type ResearchTab = ReturnType<typeof createTab>

interface TabState {
  url: string
  title: string
  loading: boolean
  /** Whether loading has failed, also with an HTTP error. */
  failed: boolean
  canGoBack: boolean
  canGoForward: boolean
  /** Whether loading has failed for its certificate. */
  isUntrusted?: boolean | undefined
  /** Set only for errors (400 and above). */
  httpStatus?: number | undefined
  /** See `watchBlankVerification`. */
  blankVerification?: boolean | undefined
  /** A data URL. */
  favicon?: string | undefined
}

export interface TabInput {
  partition: Session
  address: string
  /** The caller will load the address. */
  isIdle?: boolean
  /** The page of a popup that Electron has created. */
  page?: WebContents | undefined
  onChange(): void
  /** Called when a navigation has reached a new document. */
  onArrive(): void
  onGone(): void
}

/** CNKI renders its CAPTCHA some time after the page has loaded. */
const CAPTCHA_MS = 1500

export function createTab({ partition, address, isIdle, page: popupPage, onChange, onArrive, onGone }: TabInput) {
  const view = new WebContentsView({
    webPreferences: {
      session: partition,
      sandbox: true,
      contextIsolation: true,
      nodeIntegration: false,
      webSecurity: true,
      // A slow page would otherwise take the keyboard focus when it arrives, while the user types elsewhere.
      focusOnNavigation: false,
      navigateOnDragDrop: false,
      // Lets the user mute a page that opens dialogs in a loop, which would block the whole window.
      safeDialogs: true,
      safeDialogsMessage: nativeT("desktop.browser.muteDialogs")
    },
    ...(popupPage && { webContents: popupPage })
  })
  const page = view.webContents
  const state: TabState = {
    url: address,
    title: "",
    loading: !isIdle && address !== "about:blank",
    failed: false,
    canGoBack: false,
    canGoForward: false
  }
  /** Aborts reading the favicon. */
  let faviconReading = new AbortController()
  page.setUserAgent(partition.getUserAgent())
  followInput(page)
  guardNavigation(page)
  watchBlankVerification(page, (blankVerification) => updateState({ blankVerification }))

  function load(url: string, options?: LoadURLOptions) {
    updateState({ url })
    // Errors are handled by the "did-fail-load" event.
    page.loadURL(url, options).catch(() => {})
  }

  function updateState(next: Partial<TabState>) {
    if (page.isDestroyed()) return
    const { navigationHistory: history } = page
    Object.assign(state, next, { canGoBack: history.canGoBack(), canGoForward: history.canGoForward() })
    onChange()
  }

  // Frames inside the page cause this event too. While one of them is loading, it is missing for the page itself.
  page.on("did-start-loading", () => updateState({ loading: page.isLoadingMainFrame() }))
  page.on("did-start-navigation", ({ isMainFrame, isSameDocument }) => {
    if (isMainFrame && !isSameDocument)
      updateState({ loading: page.isLoadingMainFrame(), failed: false, isUntrusted: undefined, httpStatus: undefined })
  })
  // If the navigation became a download, the page still has its old address.
  page.on("did-stop-loading", () => updateState({ loading: false, url: (!state.failed && page.getURL()) || state.url }))
  function updateTitle(title: string) {
    // Chromium's own page about a failure has a title too, whose language may differ from the window's.
    if (!state.failed || state.httpStatus) updateState({ title })
  }
  page.on("page-title-updated", (_event, title) => updateTitle(title))
  // "page-title-updated" is missing if a page has no title, or the same one as the last page.
  page.on("did-finish-load", () => {
    const answer = page.mainFrame.executeJavaScript("document.title")
    answer.then((title) => updateTitle(String(title)), logFailure("research-browser", "failed to read a title"))
  })
  page.on("did-navigate", (_event, url, status) => {
    const failed = status >= 400
    updateState({ url, failed, httpStatus: failed ? status : undefined, blankVerification: undefined })
    onArrive()
  })
  page.on("did-navigate-in-page", (_event, url, isMainFrame) => {
    if (isMainFrame) updateState({ url })
  })
  // Electron reports the icons only if they differ from those of the last page, so the tab keeps its icon until then.
  page.on("page-favicon-updated", async (_event, addresses) => {
    faviconReading.abort()
    updateState({ favicon: undefined })
    const { signal } = (faviconReading = new AbortController())
    const favicon = await readFavicon(page, addresses, signal)
    if (!signal.aborted) updateState({ favicon })
  })
  page.on("did-fail-load", (_event, code, description, url, isMainFrame) => {
    if (!isMainFrame || code === ERROR_ABORTED) return
    const host = URL.parse(url)?.host ?? "invalid"
    write("research-browser", "main frame failed", { code, description, host }, "warn")
    // Chromium keeps these codes for certificates.
    updateState({ url, title: "", loading: false, failed: true, isUntrusted: code <= -200 && code > -300 })
  })
  page.on("render-process-gone", (_event, { reason, exitCode }) => {
    write("research-browser", "renderer exited", { reason, exitCode }, "warn")
    updateState({ loading: false, failed: true })
  })
  // Leaves the page although it has a "beforeunload" handler. Electron shows no dialog for it, so the page would just
  // stay.
  page.on("will-prevent-unload", (event) => event.preventDefault())
  page.once("destroyed", () => {
    faviconReading.abort()
    onGone()
  })

  return {
    id: randomUUID(),
    view,
    page,
    state: state as Readonly<TabState>,
    load,
    /** Loads the address again if there is no page to reload. */
    reload: () =>
      !/^(about:blank)?$/.test(page.getURL()) && (!state.failed || state.httpStatus) ? page.reload() : load(state.url),
    end: () => discardPage(page)
  }
}

/** Detects a blank CAPTCHA page of CNKI. Reloading helps, and the panel suggests it. */
function watchBlankVerification(page: WebContents, onAnswer: (isBlank: boolean) => void) {
  page.on("did-stop-loading", () => {
    const address = page.getURL()
    const isSamePage = () => !page.isDestroyed() && page.getURL() === address
    if (!isCnkiVerification(address)) return
    setTimeout(async () => {
      if (!isSamePage()) return
      const answer = page.mainFrame.executeJavaScript("document.body?.childElementCount === 0")
      const isBlank = await answer.then(Boolean, () => true)
      if (isSamePage()) onAnswer(isBlank)
    }, CAPTCHA_MS)
  })
}
