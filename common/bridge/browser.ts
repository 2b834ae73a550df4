// The research browser: tabs of scholarly sites over a region of the page, driven by the user and by the agent.

import type { PageBounds } from "#common/bridge/occlusion.ts"
import { event, request } from "#common/bridge/row.ts"

export interface BrowserState {
  /** Of the active tab, like the next members; empty without one. */
  url: string
  title: string
  loading: boolean
  failed: boolean
  canGoBack: boolean
  canGoForward: boolean
  /** The page shows an empty verification, for which reloading helps. */
  blankVerification?: boolean | undefined
  /** When it is 400 or more. */
  httpStatus?: number | undefined
  /** In the order in which they were opened. */
  tabs: BrowserTab[]
  activeTabId?: string
  downloads: ResearchDownloadItem[]
}

export interface BrowserTab {
  id: string
  url: string
  /** The address until the page has one. */
  title: string
  active: boolean
  loading: boolean
  /** A data address. */
  favicon?: string | undefined
}

export interface ResearchDownloadItem {
  id: string
  filename: string
  state: "downloading" | "completed" | "failed"
  receivedBytes: number
  path: string
  /** Why it has failed. */
  error?: string
  /** Of a completed file. */
  format?: ResearchFormat
}

export type ResearchFormat = "pdf" | "video" | "audio" | "archive" | "unknown"

/** What an embedded page shows of a check for human visitors, which is left to the user. */
export interface VerificationReading {
  suspected: boolean
  candidates: { tag: string; label: string; bounds: PageBounds }[]
  notice: string
}

export const BROWSER_REQUESTS = {
  /**
   * `scope` names the folder in which the tabs keep their cookies, and downloads go into a folder of `directory`. With
   * `restore`, an active tab keeps its page in place of the address. A draft has no session yet.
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
  /** For a conversation that has been deleted: ends the tabs with these cookies, and clears all that the folder holds. */
  "quorvel.browser.forget": request<(scope: string) => void>("quorvel-browser-forget"),
  /** True when the agent's command is now this window's to run. */
  "quorvel.browser.claim": request<(requestID: string) => boolean>("quorvel-browser-claim"),
  "quorvel.browser.setDownloadPath": request<(directory: string) => void>("quorvel-browser-download-path"),
  "quorvel.browser.openDownload": request<(path: string) => void>("quorvel-browser-open-download"),
  "quorvel.browser.showDownloadInFolder": request<(path: string) => void>("quorvel-browser-reveal-download"),
  "quorvel.browser.verification": request<() => VerificationReading>("quorvel-browser-verification")
}

export const BROWSER_EVENTS = {
  "quorvel.browser.subscribe": event<BrowserState>("quorvel-browser-state")
}
