// The research browser of a window: its tabs, and the visible one, which is a view above the app's page.

import type { BrowserWindow, DownloadItem, HandlerDetails, LoadURLOptions, Session, WebContents } from "electron"
import type { BrowserState } from "#common/bridge/browser.ts"
import type { PageBounds } from "#common/bridge/occlusion.ts"
import { researchStartURL } from "#common/product.ts"
import { checkedAddress, isSameSite, isSignInAddress, webAddress } from "#desktop/browser/address.ts"
import { createDownloads } from "#desktop/browser/downloads/downloads.ts"
import type { DownloadFolders } from "#desktop/browser/downloads/folder.ts"
import { followOpener, isKeptFrom, releaseFromSite } from "#desktop/browser/partition/site.ts"
import { wireShortcutsAndMenu } from "#desktop/browser/tabs/shortcuts-and-menu.ts"
import { createTab, type ResearchTab, type TabInput } from "#desktop/browser/tabs/tab.ts"
import { pushEvent } from "#desktop/shell/bridge/push-event.ts"
import { nativeLocale } from "#desktop/shell/native-text.ts"
import { parseBounds } from "#desktop/workbench/view/bounds.ts"
import { onPress, stageOf } from "#desktop/workbench/view/stage.ts"

export type WindowBrowser = ReturnType<typeof createWindowBrowser>

interface WindowBrowserInput {
  openPartition(scope: string): Session
  folders: DownloadFolders
}

interface ShowInput {
  address: string
  /**
   * The address that the agent will load next. The first tab stays empty until then, instead of showing another page
   * briefly.
   */
  opening: string | undefined
  bounds: PageBounds
  /** Tabs with the same scope share their cookies. */
  scope: string
  /** The project folder, for downloads. */
  directory: string | undefined
  /** Shows existing tabs again, without loading `address`. */
  restore: boolean
  sessionID: string | undefined
}

/** How long a popup has to stay on the opener's site. A sign-in may only pass through it. */
const RETURN_MS = 600
/** Some sites set their cookies while the popup closes, so the opener is reloaded later. */
const RELOAD_MS = 300
/** The maximum number of popups without an input. */
const MAX_POPUPS = 5

export function createWindowBrowser(window: BrowserWindow, { openPartition, folders }: WindowBrowserInput) {
  const stage = stageOf(window)
  /** Oldest first. */
  const tabs = new Map<string, ResearchTab>()
  const openers = new WeakMap<ResearchTab, ResearchTab>()
  /** Popups in which the user signs in for their opener. */
  const signIns = new WeakSet<ResearchTab>()
  let activeID = ""
  let bounds: PageBounds = { x: 0, y: 0, width: 0, height: 0 }
  let scope = ""
  let sessionID: string | undefined
  let directory: string | undefined
  let downloads = createDownloads(folders, sendState)
  let isPushDue = false
  /** The number of popups since the last input of the user or the agent. */
  let popupCount = 0

  const activeTab = () => tabs.get(activeID)

  /** Returns the tab that has opened this one, if it still exists. */
  function openerOf(tab: ResearchTab) {
    const opener = openers.get(tab)
    return opener && tabs.get(opener.id)
  }

  function show(input: ShowInput) {
    const address = checkedAddress(input.address)
    const region = parseBounds(input.bounds)
    if (input.scope !== scope) end()
    bounds = region
    ;({ scope, sessionID } = input)
    setDirectory(input.directory)
    const known = activeTab()
    const tab = known ?? addTab(input.opening ? { address: input.opening, isIdle: true } : { address })
    showTab(tab)
    const isDue = !input.restore && (tab.state.failed || tab.state.url !== address)
    if (known ? isDue : !input.opening) {
      releaseFromSite(tab.page)
      tab.load(address)
    }
  }

  /** Makes a tab visible, and hides the current one. No other function does this. */
  function showTab(tab: ResearchTab) {
    activeID = tab.id
    stage.show("browser", tab.view, bounds)
    sendState()
  }

  /** Makes a tab the active one. If another panel covers the browser, it is not shown until the browser is. */
  function activate(tab: ResearchTab, isVisible = isShown()) {
    activeID = tab.id
    if (isVisible) showTab(tab)
    sendState()
  }

  function isShown() {
    const tab = activeTab()
    return tab !== undefined && stage.holds(tab.view)
  }

  function open(address: string, isVisible?: boolean) {
    const tab = addTab({ address })
    activate(tab, isVisible)
    tab.load(address)
    return tab
  }

  function addTab(input: Pick<TabInput, "address" | "isIdle" | "page">, opener?: ResearchTab) {
    const tab: ResearchTab = createTab({
      ...input,
      partition: openPartition(scope),
      onChange: sendState,
      onArrive: () => followSignIn(tab),
      onGone: () => close(tab.id)
    })
    tabs.set(tab.id, tab)
    stage.followFullScreen(tab.view)
    onPress(tab.page, () => (popupCount = 0))
    wireShortcutsAndMenu(tab, {
      window,
      open(address) {
        open(address)
        stage.focus()
      },
      close: () => close(activeID),
      openEmpty() {
        stage.leaveFullScreen()
        stage.focusPage()
        pushEvent(window, "quorvel.browser.subscribeNewTab", null)
      },
      leave() {
        stage.leaveFullScreen()
        stage.focusPage()
        pushEvent(window, "onMenuCommand", "input.focus")
      }
    })
    if (opener) openers.set(tab, opener)
    if (opener && isSignInAddress(input.address)) signIns.add(tab)
    tab.page.setWindowOpenHandler((details: HandlerDetails) => {
      const address = /^(about:blank)?$/.test(details.url) ? "about:blank" : webAddress(details.url)
      if (!address || popupCount >= MAX_POPUPS || isKeptFrom(tab.page, address)) return { action: "deny" }
      popupCount++
      const createWindow = (options: object) => openPopup(tab, address, details, options)
      return { action: "allow", outlivesOpener: true, createWindow }
    })
    return tab
  }

  /** Called synchronously by Electron. If Electron has created a page, this function has to return the same one. */
  function openPopup(
    opener: ResearchTab,
    address: string,
    details: HandlerDetails,
    { webContents: page }: { webContents?: WebContents }
  ) {
    const popup = addTab({ address, page }, opener)
    followOpener(popup.page, opener.page)
    const hadFocus = stage.holds(opener.view) && stage.hasFocus()
    setImmediate(() => {
      if (!tabs.has(popup.id)) return
      activate(popup)
      if (hadFocus && isShown()) stage.focus()
      if (!page) popup.load(address, popupRequest(details))
    })
    return popup.page
  }

  /** Closes a sign-in popup when it returns to the opener's site. */
  function followSignIn(tab: ResearchTab) {
    const { url } = tab.state
    if (!openers.has(tab)) return
    if (isSignInAddress(url)) return void signIns.add(tab)
    const hasReturned = () =>
      signIns.has(tab) && tab.state.url === url && isSameSite(openerOf(tab)?.page.getURL() ?? "", url)
    if (hasReturned()) setTimeout(() => hasReturned() && activeID === tab.id && close(tab.id), RETURN_MS)
  }

  /** Closes a tab. Is called again when its page has ended. */
  function close(id: string) {
    const tab = tabs.get(id)
    if (!tab) return
    const isVisible = stage.holds(tab.view)
    const hadFocus = isVisible && stage.hasFocus()
    tabs.delete(id)
    const opener = openerOf(tab)
    const next = opener ?? [...tabs.values()].at(-1)
    if (id !== activeID) sendState()
    else if (next) activate(next, isVisible)
    else open(researchStartURL(nativeLocale()), isVisible)
    if (hadFocus) stage.focus()
    if (opener && signIns.has(tab)) setTimeout(reloadOpener, RELOAD_MS, opener)
    tab.end()
  }

  /** Reloads the opener after a sign-in, unless the site is already navigating it. */
  function reloadOpener({ id, page }: ResearchTab) {
    if (tabs.has(id) && !page.isLoadingMainFrame()) page.reload()
  }

  function navigate(action: unknown) {
    const tab = activeTab()
    if (!tab) return
    const { navigationHistory: history } = tab.page
    releaseFromSite(tab.page)
    if (action === "back" && history.canGoBack()) history.goBack()
    if (action === "forward" && history.canGoForward()) history.goForward()
    if (action === "reload") tab.reload()
    if (action === "stop") tab.page.stop()
  }

  /** Without a folder, downloads go to the user's own one, and not to the project that was shown before. */
  function setDirectory(folder: unknown) {
    directory = typeof folder === "string" ? folder : undefined
  }

  /** Sends the state to the app's page. Changes in the same task are sent together. */
  function sendState() {
    if (isPushDue) return
    isPushDue = true
    queueMicrotask(() => {
      isPushDue = false
      pushEvent(window, "quorvel.browser.subscribe", state())
    })
  }

  function state(): BrowserState {
    const shown = activeTab()?.state ?? NO_PAGE
    return {
      ...shown,
      tabs: Array.from(tabs.values(), ({ id, state: { url, title, loading, favicon } }) => ({
        id,
        url,
        title: title || url,
        active: id === activeID,
        loading,
        favicon
      })),
      activeTabId: activeID,
      downloads: downloads.recent()
    }
  }

  function acceptDownload(item: DownloadItem, page: WebContents | undefined) {
    const tab = [...tabs.values()].find((tab) => tab.page === page)
    downloads.add(item, directory)
    // An empty popup was only opened for the download.
    if (tab && openers.has(tab) && /^(about:blank)?$/.test(tab.page.getURL())) close(tab.id)
  }

  function end() {
    const ended = [...tabs.values()]
    tabs.clear()
    activeID = scope = ""
    sessionID = directory = undefined
    downloads = createDownloads(folders, sendState)
    stage.hide("browser")
    for (const tab of ended) tab.end()
    sendState()
  }
  stage.onClose(end)

  return {
    show,
    hide: () => stage.hide("browser"),
    resize(next: PageBounds) {
      stage.resize("browser", next)
      bounds = next
    },
    navigate,
    newTab: (address: unknown) => void open(address ? checkedAddress(address) : researchStartURL(nativeLocale())),
    /** Switches to the first tab if the id is unknown. */
    switchTab(id: string) {
      popupCount = 0
      const tab = tabs.get(id) ?? [...tabs.values()][0]
      if (tab) activate(tab)
    },
    closeTab: close,
    /**
     * Ignored while the browser is hidden: running downloads still belong to the project in which they were started.
     */
    setDirectory(folder: unknown) {
      if (isShown()) setDirectory(folder)
    },
    end,

    scope: () => scope,
    /** The id of the conversation beside the browser. Undefined for a draft. */
    sessionID: () => sessionID,
    state,
    /** The page of the active tab, even if the browser is hidden. */
    activePage: () => activeTab()?.page,
    /** The visible page. Undefined if the browser is hidden. */
    shownPage: () => (isShown() ? activeTab()?.page : undefined),
    /** Whether a menu or dialog of the app covers the page. */
    isCovered: stage.isCovered,
    holds: (page: WebContents) => [...tabs.values()].some((tab) => tab.page === page),
    acceptDownload,
    downloads: () => downloads
  }
}

const NO_PAGE = { url: "", title: "", loading: false, failed: false, canGoBack: false, canGoForward: false }

/** The request that Electron would have sent for the popup. */
const popupRequest = ({ referrer, postBody }: HandlerDetails): LoadURLOptions => ({
  httpReferrer: referrer,
  ...(postBody && {
    postData: postBody.data,
    extraHeaders: `content-type: ${postBody.contentType}${postBody.boundary ? `; boundary=${postBody.boundary}` : ""}`
  })
})
