// State and actions of the research browser's panel. The tabs themselves live in the main process.

import { createEffect, createMemo, createSignal, on, onCleanup, untrack } from "solid-js"
import type { BrowserState, BrowserTab, ResearchDownloadItem } from "#common/bridge/browser.ts"
import { researchStartURL } from "#common/product.ts"
import { isCnkiVerification } from "#common/research-sites.ts"
import { browserTarget, isBareHost, readableAddress, restorableBrowserURL } from "#renderer/browser/address.ts"
import type { ResearchBridge } from "#renderer/browser/bridge.ts"
import { browserScope, renewBrowserScope, savedURL, saveURL } from "#renderer/browser/browser-memory.ts"
import { watchForVerification } from "#renderer/browser/verification.ts"
import { boundsOf, followBounds } from "#renderer/kit/element-bounds.ts"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { claimFocus } from "#renderer/kit/late-focus.ts"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"
import { createState, overwrite, snapshot } from "#renderer/kit/state.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { logFailure } from "#renderer/platform/log-failure.ts"

export interface ResearchPanelInput {
  bridge: ResearchBridge
  /** The conversation's id, or the key of a draft. */
  scope: string
  /** Undefined for a draft. */
  sessionID: string | undefined
  /** Downloads are saved in this folder, or if it is empty, in the user's folder for downloads. */
  projectDirectory: string
  /** The name of the other computer on which the conversation's files are. */
  computer?: string | undefined
  /** The page to show. If empty, the tabs stay as they are. */
  url: string
}

/** A problem to report above the page, because the page itself may not show it. */
export type Problem = "offline" | "refused" | "blank" | "verification"

const EMPTY_PAGE: BrowserState = {
  url: "",
  title: "",
  loading: true,
  failed: false,
  canGoBack: false,
  canGoForward: false,
  tabs: [],
  downloads: []
}

export const { provider: ResearchPanelProvider, use: useResearchPanel } = createSimpleContext({
  name: "ResearchPanel",
  init: createResearchPanel
})

function createResearchPanel(input: ResearchPanelInput) {
  const [bridge, conversation, sessionID] = untrack(() => [input.bridge, input.scope, input.sessionID] as const)
  const { locale } = useLanguage()
  const startURL = () => untrack(() => researchStartURL(locale()))
  const [state, update] = createState({
    page: EMPTY_PAGE,
    address: untrack(() => input.url) || savedURL(conversation) || startURL(),
    isEditing: false,
    isPlaced: false,
    /** The main process could not show the browser. */
    isUnavailable: false,
    showsDownloads: false
  })
  const isSuspected = watchForVerification(bridge, () => state.isPlaced && !state.page.loading && !state.page.failed)
  const downloadNotice = createDownloadNotice(() => update((draft) => (draft.showsDownloads = true)))
  const freshness = createFreshness()
  let scope = browserScope(conversation)
  let viewport: HTMLElement | undefined
  let latestPage: BrowserState | undefined
  /** A typed host name is tried with https first, then with http: many libraries and journals only support that. */
  let protocolGuess: { secure: string; plain: string; isWrong: boolean } | undefined

  onCleanup(
    bridge.subscribe((page) => {
      latestPage = page
      if (state.isPlaced) applyState(page)
    })
  )
  onCleanup(() => void bridge.hide().catch(logFailure("hide the research browser")))
  createEffect(
    on(
      () => input.url,
      (url) => url && open(url),
      { defer: true }
    )
  )

  /** Places the browser's tabs over this element, and keeps them there. */
  function attach(element: HTMLElement) {
    viewport = element
    let isShowRequested = false
    const stop = followBounds(element, (bounds) => {
      // Also without an area, or the tabs would stay where they were, above the rest of the page.
      if (isShowRequested) return void bridge.resize(bounds).catch(logFailure("place the research browser"))
      if (bounds.width === 0 || bounds.height === 0) return
      isShowRequested = true
      void show(state.address, !input.url)
    })
    onCleanup(stop)
  }

  async function show(address: string, restore = false) {
    if (!viewport) return
    const isFresh = freshness.supersede()
    update((draft) => (draft.isUnavailable = false))
    const directory = input.projectDirectory || undefined
    const isShown = await bridge
      .show(address, boundsOf(viewport), scope, directory, restore, sessionID)
      .then(() => true, logFailure("show the research browser"))
    if (!isFresh()) return
    update((draft) => (isShown ? (draft.isPlaced = true) : (draft.isUnavailable = true)))
    // State that arrived before this answer may belong to another conversation's tabs.
    if (isShown && latestPage) applyState(latestPage)
  }

  function applyState(page: BrowserState) {
    if (protocolGuess?.secure === page.url && page.failed && !page.httpStatus) {
      if (!protocolGuess.isWrong) void show(protocolGuess.plain)
      protocolGuess.isWrong = true
      return
    }
    if (protocolGuess?.plain === page.url) protocolGuess = undefined
    if (page.url && page.url !== state.page.url) saveURL(conversation, page.url)
    downloadNotice.update(page.downloads)
    update((draft) => overwrite(draft.page, page))
    if (!state.isEditing) restoreAddress()
  }

  /** Page updates don't replace what the user types until it is submitted. */
  const editAddress = (address: string) => update((draft) => Object.assign(draft, { address, isEditing: true }))

  function restoreAddress() {
    const { url } = state.page
    update((draft) => Object.assign(draft, { isEditing: false, ...(url && { address: readableAddress(url) }) }))
  }

  function open(typed: string) {
    if (!typed.trim()) return
    const address = browserTarget(typed)
    const plain = address.replace("https:", "http:")
    protocolGuess = isBareHost(typed) ? { secure: address, plain, isWrong: false } : undefined
    update((draft) => Object.assign(draft, { address: readableAddress(address), isEditing: false }))
    // `show` does nothing for an address that is already open.
    if (address === state.page.url) navigate("reload")
    else void enterPageAfter(show(address))
  }

  function reconnect() {
    scope = renewBrowserScope(conversation)
    void enterPageAfter(show(restorableBrowserURL(state.page.url || state.address) || startURL()))
  }

  function navigate(action: Parameters<ResearchBridge["navigate"]>[0]) {
    // A page that could be reloaded has loaded before, so a failure must not trigger the http fallback.
    protocolGuess = undefined
    void enterPageAfter(bridge.navigate(action).catch(logFailure(`tell the research browser to ${action}`)))
  }

  /** Moves the keyboard focus into the web page, as other browsers do after a click on their controls. */
  async function enterPageAfter(request: Promise<unknown>) {
    const mayFocus = claimFocus()
    await request
    if (mayFocus()) await bridge.focusView().catch(logFailure("focus the web page"))
  }

  /** Opens a tab with an empty address, which the user types next. */
  function openTab() {
    void bridge.newTab().catch(logFailure("open a web page"))
    editAddress("")
  }

  function switchTab(id: string) {
    void enterPageAfter(bridge.switchTab(id).catch(logFailure("switch the web page")))
  }

  function closeTab({ id, active }: BrowserTab) {
    const closing = bridge.closeTab(id).catch(logFailure("close the web page"))
    if (active) void enterPageAfter(closing)
  }

  const problem = createMemo((): Problem | undefined => {
    const { url, loading, failed, httpStatus, blankVerification } = state.page
    if (!state.isPlaced || loading) return undefined
    if (failed) return httpStatus ? "refused" : "offline"
    if (isCnkiVerification(url)) return blankVerification ? "blank" : "verification"
    return isSuspected() ? "verification" : undefined
  })

  return {
    bridge,
    state,
    update,
    attach,
    show,
    editAddress,
    restoreAddress,
    open,
    reconnect,
    navigate,
    openTab,
    switchTab,
    closeTab,
    problem,
    downloadNotice
  }
}

const NOTICE_MS = 7000

/**
 * The file that was just saved, for a few seconds. A toast would cover the web page and block it. `onFailure` is called
 * when a download fails: its reason is in the list.
 */
function createDownloadNotice(onFailure: () => void) {
  const [item, setItem] = createSignal<ResearchDownloadItem>()
  let knownIDs: Set<string> | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  onCleanup(() => clearTimeout(timer))

  function update(downloads: readonly ResearchDownloadItem[]) {
    const ended = downloads.filter(({ state }) => state !== "downloading")
    // Downloads from before the panel opened are not announced.
    const newlyEnded = knownIDs ? ended.filter(({ id }) => !knownIDs?.has(id)) : []
    knownIDs = new Set(ended.map(({ id }) => id))
    if (newlyEnded.some(({ state }) => state === "failed")) onFailure()
    const completed = newlyEnded.find(({ state }) => state === "completed")
    if (!completed) return
    clearTimeout(timer)
    timer = setTimeout(dismiss, NOTICE_MS)
    setItem(snapshot(completed))
  }

  const dismiss = () => void setItem(undefined)

  return { item, update, dismiss }
}
