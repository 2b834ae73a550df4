// The research browser of one window: its tabs, and the one of them that lies over the app's page.

import type { BrowserWindow, DownloadItem, HandlerDetails, LoadURLOptions, Session, WebContents } from "electron"
import type { BrowserState } from "#common/bridge/browser.ts"
import type { PageBounds } from "#common/bridge/occlusion.ts"
import { RESEARCH_BROWSER_START_URL } from "#common/product.ts"
import { checkedAddress, isSameSite, isSignInAddress, webAddress } from "#desktop/browser/address.ts"
import { followTyping } from "#desktop/browser/automation/input.ts"
import { createDownloads } from "#desktop/browser/downloads/downloads.ts"
import type { DownloadFolders } from "#desktop/browser/downloads/folder.ts"
import { isSteered } from "#desktop/browser/partition/permission.ts"
import { createTab, type ResearchTab, type TabInput } from "#desktop/browser/tabs/tab.ts"
import { followUser } from "#desktop/browser/tabs/user.ts"
import { push } from "#desktop/shell/bridge/push.ts"
import { checkedBounds } from "#desktop/workbench/view/bounds.ts"
import { stageOf } from "#desktop/workbench/view/stage.ts"

export type WindowBrowser = ReturnType<typeof createWindowBrowser>

interface WindowBrowserInput {
  openPartition(scope: string): Session
  folders: DownloadFolders
}

interface Shown {
  address: string
  /** What the agent loads next. Before it a first tab shows nothing, or another page would flash up. */
  opening: string | undefined
  bounds: PageBounds
  /** Names the folder in which the tabs keep their cookies. */
  scope: string
  /** Gets the downloads. */
  directory: string | undefined
  /** Leaves a tab that is there on its page. */
  restore: boolean
  sessionID: string | undefined
}

/** A page that signs in may pass through the opener's site on its way. */
const RETURN_MS = 600
/** The site sets its cookies as the popup closes. */
const RELOAD_MS = 300
/** More than anybody opens with one click. */
const MAX_POPUPS = 5

export function createWindowBrowser(window: BrowserWindow, { openPartition, folders }: WindowBrowserInput) {
  const stage = stageOf(window)
  /** In the order in which they were opened. */
  const tabs = new Map<string, ResearchTab>()
  const openers = new WeakMap<ResearchTab, ResearchTab>()
  /** Popups that are there to sign the user in for the page that has opened them. */
  const signIns = new WeakSet<ResearchTab>()
  let activeID = ""
  let bounds: PageBounds = { x: 0, y: 0, width: 0, height: 0 }
  let scope = ""
  let sessionID: string | undefined
  let directory: string | undefined
  let downloads = createDownloads(folders, changed)
  let isPushDue = false
  /** Since somebody, the user or the agent, has last used a tab. */
  let popups = 0

  followTyping(window.webContents)

  const active = () => tabs.get(activeID)

  /** The tab whose page has opened this one, while it is there. */
  function openerOf(tab: ResearchTab) {
    const opener = openers.get(tab)
    return opener && tabs.get(opener.id)
  }

  function show(asked: Shown) {
    const address = checkedAddress(asked.address)
    const region = checkedBounds(asked.bounds)
    if (asked.scope !== scope) end()
    bounds = region
    ;({ scope, sessionID } = asked)
    setDirectory(asked.directory)
    const known = active()
    const tab = known ?? addTab(asked.opening ? { address: asked.opening, isIdle: true } : { address })
    place(tab)
    const isDue = !asked.restore && (tab.state.failed || tab.state.url !== address)
    if (known ? isDue : !asked.opening) tab.load(address)
    // A browser that comes back beside the conversation must not take the keys from whoever writes there.
    if (!asked.restore) tab.page.focus()
  }

  /** The only one that lays a tab over the page. The one that lay there goes. */
  function place(tab: ResearchTab) {
    activeID = tab.id
    stage.show("browser", tab.view, bounds)
    changed()
  }

  /** Behind another panel the tab becomes the active one all the same, to be seen when the browser is. */
  function activate(tab: ResearchTab, isSeen = isShown()) {
    activeID = tab.id
    if (isSeen) place(tab)
    changed()
  }

  function isShown() {
    const tab = active()
    return tab !== undefined && stage.holds(tab.view)
  }

  function open(address: string, isSeen?: boolean) {
    const tab = addTab({ address })
    activate(tab, isSeen)
    tab.load(address)
    return tab
  }

  function addTab(input: Pick<TabInput, "address" | "isIdle" | "page">, opener?: ResearchTab) {
    const tab: ResearchTab = createTab({
      ...input,
      partition: openPartition(scope),
      onChange: changed,
      onArrive: () => followSignIn(tab),
      onGone: () => close(tab.id)
    })
    tabs.set(tab.id, tab)
    tab.page.on("input-event", (_event, { type }) => {
      if (type !== "mouseWheel") popups = 0
    })
    followUser(tab, {
      window,
      open: (address) => open(address).page.focus(),
      close: () => close(activeID)
    })
    if (opener) openers.set(tab, opener)
    if (opener && isSignInAddress(input.address)) signIns.add(tab)
    tab.page.setWindowOpenHandler((details: HandlerDetails) => {
      const address = /^(about:blank)?$/.test(details.url) ? "about:blank" : webAddress(details.url)
      if (!address || popups >= MAX_POPUPS) return { action: "deny" }
      popups++
      const createWindow = (options: object) => openPopup(tab, address, details, options)
      return { action: "allow", outlivesOpener: true, createWindow }
    })
    return tab
  }

  /** The browser waits for the answer, which must be the page that it has handed over, if there is one. */
  function openPopup(
    opener: ResearchTab,
    address: string,
    details: HandlerDetails,
    { webContents: page }: { webContents?: WebContents }
  ) {
    const popup = addTab({ address, page }, opener)
    // A click of the agent's counts as one in that page, and must not take the keys from whoever writes elsewhere.
    const hadFocus = opener.page.isFocused() && !isSteered(opener.page)
    setImmediate(() => {
      if (!tabs.has(popup.id)) return
      activate(popup)
      if (hadFocus) popup.page.focus()
      if (!page) popup.load(address, popupRequest(details))
    })
    return popup.page
  }

  /** A sign-in ends where it began: back at the opener's site. */
  function followSignIn(tab: ResearchTab) {
    const { url } = tab.state
    if (!openers.has(tab)) return
    if (isSignInAddress(url)) return void signIns.add(tab)
    const hasReturned = () =>
      signIns.has(tab) && tab.state.url === url && isSameSite(openerOf(tab)?.page.getURL() ?? "", url)
    if (hasReturned()) setTimeout(() => hasReturned() && activeID === tab.id && close(tab.id), RETURN_MS)
  }

  /** Also called by the end of the tab's page, which this brings about. */
  function close(id: string) {
    const tab = tabs.get(id)
    if (!tab) return
    const isSeen = stage.holds(tab.view)
    const hadKeyboard = isSeen && stage.hasKeyboard()
    tabs.delete(id)
    const opener = openerOf(tab)
    const next = opener ?? [...tabs.values()].at(-1)
    if (id !== activeID) changed()
    else if (next) activate(next, isSeen)
    else open(RESEARCH_BROWSER_START_URL, isSeen)
    if (hadKeyboard) active()?.page.focus()
    if (opener && signIns.has(tab)) setTimeout(showSignedIn, RELOAD_MS, opener)
    tab.end()
  }

  /** Many sites send the opener on by themselves, and a reload would bring it back. */
  function showSignedIn({ id, page }: ResearchTab) {
    if (tabs.has(id) && !page.isLoading()) page.reload()
  }

  function navigate(action: unknown) {
    const tab = active()
    if (!tab) return
    const { navigationHistory: history } = tab.page
    if (action === "back" && history.canGoBack()) history.goBack()
    if (action === "forward" && history.canGoForward()) history.goForward()
    if (action === "reload") tab.reload()
    if (action === "stop") tab.page.stop()
    // As in any browser, the user reads or writes on in the page.
    if (isShown()) tab.page.focus()
  }

  function setDirectory(given: unknown) {
    if (typeof given === "string" && given.trim()) directory = given.trim()
  }

  /** Several changes of one moment are told as one. */
  function changed() {
    if (isPushDue) return
    isPushDue = true
    queueMicrotask(() => {
      isPushDue = false
      push(window, "quorvel.browser.subscribe", state())
    })
  }

  function state(): BrowserState {
    const shown = active()?.state ?? NO_PAGE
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

  function take(item: DownloadItem, page: WebContents | undefined) {
    const tab = [...tabs.values()].find((tab) => tab.page === page)
    downloads.take(item, directory)
    // A popup that has never shown anything was there for the file alone.
    if (tab && openers.has(tab) && /^(about:blank)?$/.test(tab.page.getURL())) close(tab.id)
  }

  function end() {
    const ended = [...tabs.values()]
    tabs.clear()
    activeID = scope = ""
    sessionID = directory = undefined
    downloads = createDownloads(folders, changed)
    stage.hide("browser")
    for (const tab of ended) tab.end()
    changed()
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
    newTab: (address: unknown) => open(address ? checkedAddress(address) : RESEARCH_BROWSER_START_URL).page.focus(),
    /** Of an id that no tab has, the first one takes the place. */
    switchTab(id: string) {
      popups = 0
      const tab = tabs.get(id) ?? [...tabs.values()][0]
      if (!tab) return
      activate(tab)
      tab.page.focus()
    },
    closeTab(id: string) {
      const isSeen = id === activeID && isShown()
      close(id)
      if (isSeen) active()?.page.focus()
    },
    /** Behind another conversation's page, what still comes belongs to the project for which it was asked. */
    setDirectory(given: unknown) {
      if (isShown()) setDirectory(given)
    },
    end,

    scope: () => scope,
    /** Of the conversation that it stands beside. A draft has none yet. */
    sessionID: () => sessionID,
    state,
    /** Also while the browser is hidden. */
    activePage: () => active()?.page,
    /** What the user sees: nothing while the browser is hidden. */
    shownPage: () => (isShown() ? active()?.page : undefined),
    /** While a menu or a dialog of the app covers the page. */
    isCovered: stage.isCovered,
    holds: (page: WebContents) => [...tabs.values()].some((tab) => tab.page === page),
    take,
    downloads: () => downloads
  }
}

const NO_PAGE = { url: "", title: "", loading: false, failed: false, canGoBack: false, canGoForward: false }

/** What the browser would have sent, had it loaded the popup itself. */
const popupRequest = ({ referrer, postBody }: HandlerDetails): LoadURLOptions => ({
  httpReferrer: referrer,
  ...(postBody && {
    postData: postBody.data,
    extraHeaders: `content-type: ${postBody.contentType}${postBody.boundary ? `; boundary=${postBody.boundary}` : ""}`
  })
})
