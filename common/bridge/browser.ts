// The research browser: tabs with scholarly sites, shown over a region of the page and controlled by the user and the
// agent.

import type { PageBounds } from "#common/bridge/occlusion.ts"
import { event, request } from "#common/bridge/row.ts"

export interface BrowserState {
  /**
   * The address of the active tab, or an empty text without tabs. The members up to `httpStatus` describe this tab too.
   */
  url: string
  title: string
  loading: boolean
  failed: boolean
  canGoBack: boolean
  canGoForward: boolean
  /** The page shows an empty verification. Reloading it helps. */
  blankVerification?: boolean | undefined
  /** The browser doesn't trust the certificate of the page, or of a network that inspects it. */
  isUntrusted?: boolean | undefined
  /** Set if the status is 400 or more. */
  httpStatus?: number | undefined
  /** In the order in which they were opened. */
  tabs: BrowserTab[]
  activeTabId?: string
  downloads: ResearchDownloadItem[]
}

export interface BrowserTab {
  id: string
  url: string
  /** The page's title, or its address until it has one. */
  title: string
  active: boolean
  loading: boolean
  /** A data URL. */
  favicon?: string | undefined
}

export interface ResearchDownloadItem {
  id: string
  filename: string
  state: "downloading" | "completed" | "failed"
  receivedBytes: number
  path: string
  /** The reason of a failure. */
  error?: string
  /** Set for a completed file. */
  format?: ResearchFormat
}

export type ResearchFormat = "pdf" | "video" | "audio" | "archive" | "unknown"

/** A reading of a page that checks whether the visitor is human, which only the user can answer. */
export interface VerificationReading {
  suspected: boolean
  candidates: { tag: string; label: string; bounds: PageBounds }[]
  notice: string
}

export const BROWSER_REQUESTS = {
  /**
   * `scope` names the folder with the cookies of the tabs. Downloads are saved in a subfolder of `directory`. With
   * `restore`, an existing active tab keeps its page, and the address is ignored. A draft has no session id yet.
   */
  "quorvel.browser.show":
    request<
      (
        url: string,
        bounds: PageBounds,
        scope: string,
        directory?: string,
        restore?: boolean,
        sessionID?: string
      ) => void
    >("quorvel-browser-show"),
  "quorvel.browser.hide": request<() => void>("quorvel-browser-hide"),
  "quorvel.browser.resize": request<(bounds: PageBounds) => void>("quorvel-browser-resize"),
  "quorvel.browser.navigate":
    request<(action: "back" | "forward" | "stop" | "reload") => void>("quorvel-browser-navigate"),
  "quorvel.browser.newTab": request<(url?: string) => void>("quorvel-browser-new-tab"),
  "quorvel.browser.switchTab": request<(id: string) => void>("quorvel-browser-switch-tab"),
  "quorvel.browser.closeTab": request<(id: string) => void>("quorvel-browser-close-tab"),
  /** For a deleted conversation: closes the tabs of this scope, and deletes all of its data. */
  "quorvel.browser.forget": request<(scope: string) => void>("quorvel-browser-forget"),
  /** Returns true if this window may run the agent's command. Only one window can claim it. */
  "quorvel.browser.claim": request<(requestID: string) => boolean>("quorvel-browser-claim"),
  /** The folder is empty if the conversation has none on this computer. */
  "quorvel.browser.setDownloadPath": request<(directory: string) => void>("quorvel-browser-download-path"),
  "quorvel.browser.openDownload": request<(path: string) => void>("quorvel-browser-open-download"),
  "quorvel.browser.showDownloadInFolder": request<(path: string) => void>("quorvel-browser-reveal-download"),
  "quorvel.browser.verification": request<() => VerificationReading>("quorvel-browser-verification")
}

export const BROWSER_EVENTS = {
  "quorvel.browser.subscribe": event<BrowserState>("quorvel-browser-state"),
  /** The user has pressed the shortcut for a new tab in a web page, and types the address in the app's page. */
  "quorvel.browser.subscribeNewTab": event<null>("quorvel-browser-new-tab-key")
}
