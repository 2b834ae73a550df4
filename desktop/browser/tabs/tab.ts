// One page of the research browser, and what the panel is told of it.

import { randomUUID } from "node:crypto"
import { type LoadURLOptions, type Session, type WebContents, WebContentsView } from "electron"
import { followInput } from "#desktop/browser/partition/permission.ts"
import { readFavicon } from "#desktop/browser/tabs/favicon.ts"
import { watchBlankVerification } from "#desktop/browser/tabs/verification.ts"
import { logFailure, write } from "#desktop/shell/log/log.ts"
import { nativeT } from "#desktop/shell/native-text.ts"

export type ResearchTab = ReturnType<typeof createTab>

interface TabState {
  url: string
  title: string
  loading: boolean
  /** The page has not come, or with an error as its status. */
  failed: boolean
  canGoBack: boolean
  canGoForward: boolean
  /** When it is 400 or more. */
  httpStatus?: number | undefined
  /** See `watchBlankVerification`. */
  blankVerification?: boolean | undefined
  /** A data address. */
  favicon?: string | undefined
}

export interface TabInput {
  partition: Session
  address: string
  /** Somebody else will load the address, or may not. */
  isIdle?: boolean
  /** The page of a popup, which the browser has made. */
  page?: WebContents | undefined
  onChange(): void
  /** A new document is there. */
  onArrive(): void
  onGone(): void
}

/** Chromium's code for a load that was replaced or became a download, not one that failed. */
const ABORTED = -3

export function createTab({ partition, address, isIdle, page: given, onChange, onArrive, onGone }: TabInput) {
  const view = new WebContentsView({
    webPreferences: {
      session: partition,
      sandbox: true,
      contextIsolation: true,
      nodeIntegration: false,
      webSecurity: true,
      navigateOnDragDrop: false,
      // A page that asks without end would hold the whole window.
      safeDialogs: true,
      safeDialogsMessage: nativeT("desktop.browser.muteDialogs")
    },
    ...(given && { webContents: given })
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
  /** Of the page's picture. */
  let reading = new AbortController()
  page.setUserAgent(partition.getUserAgent())
  followInput(page)
  watchBlankVerification(page, (blankVerification) => change({ blankVerification }))

  function load(url: string, options?: LoadURLOptions) {
    change({ url })
    // "did-fail-load" tells of what has failed.
    page.loadURL(url, options).catch(() => {})
  }

  function change(next: Partial<TabState>) {
    if (page.isDestroyed()) return
    const { navigationHistory: history } = page
    Object.assign(state, next, { canGoBack: history.canGoBack(), canGoForward: history.canGoForward() })
    onChange()
  }

  page.on("did-start-loading", () => change({ loading: true, failed: false, httpStatus: undefined }))
  // A load that became a download leaves the page where it was.
  page.on("did-stop-loading", () => change({ loading: false, url: (!state.failed && page.getURL()) || state.url }))
  page.on("page-title-updated", (_event, title) => change({ title }))
  // The event above tells of no page that has no title, nor of one that has the title of the page before.
  page.on("did-finish-load", () => {
    const answer = page.mainFrame.executeJavaScript("document.title")
    answer.then((title) => change({ title: String(title) }), logFailure("research-browser", "failed to read a title"))
  })
  page.on("did-navigate", (_event, url, status) => {
    const failed = status >= 400
    reading.abort()
    change({
      url,
      failed,
      httpStatus: failed ? status : undefined,
      blankVerification: undefined,
      favicon: undefined
    })
    onArrive()
  })
  page.on("did-navigate-in-page", (_event, url, isMainFrame) => {
    if (isMainFrame) change({ url })
  })
  page.on("page-favicon-updated", async (_event, addresses) => {
    reading.abort()
    const { signal } = (reading = new AbortController())
    const favicon = await readFavicon(page, addresses, signal)
    if (!signal.aborted) change({ favicon })
  })
  page.on("did-fail-load", (_event, code, description, url, isMainFrame) => {
    if (!isMainFrame || code === ABORTED) return
    const host = URL.parse(url)?.host ?? "invalid"
    write("research-browser", "main frame failed", { code, description, host }, "warn")
    reading.abort()
    change({ url, title: "", favicon: undefined, loading: false, failed: true })
  })
  page.on("render-process-gone", (_event, { reason, exitCode }) => {
    write("research-browser", "renderer exited", { reason, exitCode }, "warn")
    change({ loading: false, failed: true })
  })
  // Without an answer the page would stay, and the user would not learn why.
  page.on("will-prevent-unload", (event) => event.preventDefault())
  page.once("destroyed", () => {
    reading.abort()
    onGone()
  })

  return {
    id: randomUUID(),
    view,
    page,
    state: state as Readonly<TabState>,
    load,
    /** What never came is asked for anew. */
    reload: () =>
      !/^(about:blank)?$/.test(page.getURL()) && (!state.failed || state.httpStatus) ? page.reload() : load(state.url),
    end: () => page.isDestroyed() || page.close()
  }
}
