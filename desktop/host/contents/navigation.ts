// Tracks a page's address, history and loading state, and emits Electron's events for them.

import { setTimeout as sleep } from "node:timers/promises"
import { isDeepStrictEqual } from "node:util"
import type { Protocol } from "devtools-protocol"
import { browser } from "#desktop/host/browser/browser.ts"
import { fromBrowserURL, toBrowserURL } from "#desktop/host/browser/scheme.ts"
import type { Page } from "#desktop/host/contents/page.ts"
import { createEvent } from "#desktop/host/electron-like.ts"
import { DestroyedError, logFailure } from "#desktop/host/failure.ts"

/** The address with which a page is created. It is not part of the page's history. */
export const initialAddressPrefix = "about:blank#page-"

const errorCodes: Record<string, number> = {
  ERR_FAILED: -2,
  ERR_ABORTED: -3,
  ERR_FILE_NOT_FOUND: -6,
  ERR_TIMED_OUT: -7,
  ERR_BLOCKED_BY_CLIENT: -20,
  ERR_CONNECTION_CLOSED: -100,
  ERR_CONNECTION_RESET: -101,
  ERR_CONNECTION_REFUSED: -102,
  ERR_NAME_NOT_RESOLVED: -105,
  ERR_INTERNET_DISCONNECTED: -106,
  ERR_ADDRESS_UNREACHABLE: -109,
  ERR_CONNECTION_TIMED_OUT: -118,
  ERR_CERT_COMMON_NAME_INVALID: -200,
  ERR_CERT_DATE_INVALID: -201,
  ERR_CERT_AUTHORITY_INVALID: -202,
  ERR_TOO_MANY_REDIRECTS: -310,
  ERR_EMPTY_RESPONSE: -324
}

export class Navigation {
  url = ""
  title = ""
  /**
   * Whether the main frame is loading. Undefined for a popup until its state is known, because it starts loading before
   * it can be attached to.
   */
  loading: boolean | undefined = false
  entries: Protocol.Page.NavigationEntry[] = []
  index = -1
  /** Whether the current navigation was started by the page and not by the program. */
  isStartedByPage = false
  readonly #page: Page
  /** The frames inside the page that are loading. */
  readonly #loadingFrames = new Set<string>()
  #request: { id: string; url: string; status?: Protocol.Network.Response } | undefined
  #failed = false
  #reportedIcons: string[] = []
  #load: PromiseWithResolvers<void> | undefined
  /**
   * Events wait here until the history has been read, so that their listeners find it up to date and events stay in
   * order.
   */
  #eventQueue: Promise<unknown> = Promise.resolve()

  constructor(page: Page) {
    this.#page = page
    const { channel, targetId } = page
    const isMain = (frameId?: string) => frameId === targetId

    const setLoading = (frameId: string, loading: boolean) =>
      isMain(frameId) ? this.#setLoading(loading) : this.#setFrameLoading(frameId, loading)
    channel.on("Page.frameStartedLoading", ({ frameId }) => setLoading(frameId, true))
    channel.on("Page.frameStoppedLoading", ({ frameId }) => setLoading(frameId, false))
    channel.on("Page.frameDetached", ({ frameId }) => setLoading(frameId, false))
    channel.on("Page.frameRequestedNavigation", ({ frameId, disposition }) => {
      if (isMain(frameId) && disposition === "currentTab") this.isStartedByPage = true
    })
    channel.on("Page.frameStartedNavigating", ({ frameId, url, navigationType }) => {
      const details = {
        url: fromBrowserURL(url),
        isSameDocument: /sameDocument/i.test(navigationType),
        isMainFrame: isMain(frameId)
      }
      this.#emitInOrder("did-start-navigation", createEvent(details), ...Object.values(details))
    })
    channel.on("Network.requestWillBeSent", ({ type, frameId, requestId, request, redirectResponse }) => {
      if (type !== "Document" || !isMain(frameId)) return
      this.#request = { id: requestId, url: fromBrowserURL(request.url) }
      const details = { url: this.#request.url, isSameDocument: false, isMainFrame: true }
      if (redirectResponse)
        this.#emitInOrder("did-redirect-navigation", createEvent(details), ...Object.values(details))
    })
    channel.on("Network.responseReceived", ({ requestId, response }) => {
      if (this.#request?.id === requestId) this.#request.status = response
    })
    channel.on("Network.loadingFailed", ({ requestId, errorText }) => {
      // An error status without a body is shown as an error page, but the server has answered.
      if (this.#request?.id !== requestId || errorText.endsWith("RESPONSE_CODE_FAILURE")) return
      const { url } = this.#request
      const { description, code } = loadError(errorText, url)
      // After an abort, the page stays, and another load may already be running.
      const isAborted = code === errorCodes["ERR_ABORTED"]
      if (!isAborted) this.#setAddress(toBrowserURL(url))
      this.#emitInOrder("did-fail-load", createEvent(), code, description, url, true)
      if (isAborted) return
      // An embedded page doesn't always report when its error page is loaded.
      this.#failed = true
      this.#loadingFrames.clear()
      this.#emitInOrder("dom-ready")
      this.#emitInOrder("did-finish-load")
      this.#setLoading(false)
    })
    channel.on("Page.frameNavigated", ({ frame }) => isMain(frame.id) && this.#handleCommit(frame))
    channel.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      if (!isMain(frameId)) return
      this.#setAddress(url)
      this.#emitInOrder("did-navigate-in-page", createEvent(), this.url, true)
    })
    channel.on("Page.domContentEventFired", () => this.url && !this.#failed && this.#emitInOrder("dom-ready"))
    channel.on("Page.loadEventFired", () => this.url && !this.#failed && this.#handleLoad())

    const handleTargetChange = ({ targetInfo }: Protocol.Target.TargetInfoChangedEvent) => {
      // For a page without a title, the browser reports its address.
      if (targetInfo.targetId === targetId && !targetInfo.url.includes(targetInfo.title))
        this.#setTitle(targetInfo.title)
    }
    browser.root.on("Target.targetInfoChanged", handleTargetChange)
    channel.on("Inspector.targetCrashed", () => this.#load?.reject(loadError("ERR_FAILED", this.url).error))
    channel.on("ended", () => {
      browser.root.off("Target.targetInfoChanged", handleTargetChange)
      this.#load?.reject(new DestroyedError())
    })
  }

  isLoading = () => this.loading === true || this.#loadingFrames.size > 0

  async load(url: string): Promise<void> {
    this.#load?.reject(loadError("ERR_ABORTED", url).error)
    const load = (this.#load = Promise.withResolvers())
    this.isStartedByPage = false
    this.#page.channel.send("Page.navigate", { url: toBrowserURL(url) }).then(({ errorText, loaderId }) => {
      if (errorText) void this.#eventQueue.then(() => load.reject(loadError(errorText, url).error))
      // No document is loaded for a navigation within the page.
      else if (!loaderId) load.resolve()
    }, load.reject)
    return load.promise
  }

  /** Reads the state of a popup, which may already have loaded before it was attached to. */
  async readPopupState() {
    this.loading ||= undefined
    const { frameTree } = await this.#page.channel.send("Page.getFrameTree")
    if (this.url || !frameTree.frame.url.startsWith("http")) return
    this.#handleCommit(frameTree.frame)
    if ((await this.#page.channel.evaluate("document.readyState")) !== "complete") return
    this.#handleLoad()
    this.#emitInOrder("did-stop-loading")
  }

  go(offset: number) {
    const entry = this.entries[this.index + offset]
    this.isStartedByPage = false
    if (entry)
      this.#page.channel
        .send("Page.navigateToHistoryEntry", { entryId: entry.id })
        .catch(logFailure("go through the history"))
  }

  #handleCommit(frame: Protocol.Page.Frame) {
    const status = this.#request?.id === frame.loaderId ? this.#request.status : undefined
    this.isStartedByPage = false
    this.#loadingFrames.clear()
    this.#failed = frame.unreachableUrl !== undefined && !status
    this.#setAddress(frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? ""))
    if (!this.#failed)
      this.#emitInOrder("did-navigate", createEvent(), this.url, status?.status ?? -1, status?.statusText ?? "")
  }

  #setAddress(url: string) {
    this.url = url.startsWith(initialAddressPrefix) ? "" : fromBrowserURL(url)
    this.#eventQueue = this.#eventQueue.then(() => this.#readHistory(url)).catch(logFailure("read a page's history"))
  }

  async #readHistory(url: string, attemptsLeft = 20): Promise<void> {
    try {
      const { entries, currentIndex } = await this.#page.channel.send("Page.getNavigationHistory")
      const hidden = entries[0]?.url.startsWith(initialAddressPrefix) ? 1 : 0
      this.entries = entries.slice(hidden)
      this.index = currentIndex - hidden
      // The page reports its new address before the browser has added it to the history.
      const isEntered = entries[currentIndex]?.url === url
      if (isEntered || attemptsLeft === 0 || this.url !== fromBrowserURL(url)) return
    } catch (error) {
      // For some milliseconds after a change of the process, the browser doesn't treat the page as the active one.
      if (!String(error).includes("active page")) throw error
    }
    await sleep(5)
    return this.#readHistory(url, Math.max(attemptsLeft - 1, 0))
  }

  #handleLoad() {
    const load = this.#load
    const icons = `Array.from(document.querySelectorAll("link[rel~=icon]"), (link) => link.href)`
    this.#eventQueue = this.#eventQueue
      .then(async () => {
        const [title, iconURLs] = await this.#page.channel.evaluate<[string, string[]]>(`[document.title, ${icons}]`)
        if (title) this.#setTitle(title)
        const defaultIcons = this.url.startsWith("http") ? [new URL("/favicon.ico", this.url).href] : []
        const addresses = [...new Set(iconURLs.length > 0 ? iconURLs.map(fromBrowserURL) : defaultIcons)].toSorted()
        // As in Electron, icons are only reported if they differ from those of the last page.
        if (!isDeepStrictEqual(addresses, this.#reportedIcons))
          this.#page.owner.emit("page-favicon-updated", createEvent(), (this.#reportedIcons = addresses))
      })
      .catch(logFailure("read a page's title"))
    this.#emitInOrder("did-finish-load")
    void this.#eventQueue.then(() => load?.resolve())
  }

  #setLoading(loading: boolean) {
    if (loading === this.loading) return
    this.loading = loading
    if (this.#loadingFrames.size === 0) this.#emitInOrder(loading ? "did-start-loading" : "did-stop-loading")
  }

  /** A frame inside a loaded page causes the same events. */
  #setFrameLoading(frameId: string, loading: boolean) {
    const wasLoading = this.isLoading()
    if (loading) this.#loadingFrames.add(frameId)
    else this.#loadingFrames.delete(frameId)
    if (this.isLoading() !== wasLoading) this.#emitInOrder(loading ? "did-start-loading" : "did-stop-loading")
  }

  #setTitle(title: string) {
    if (title === this.title) return
    this.title = title
    this.#page.owner.emit("page-title-updated", createEvent(), title, true)
  }

  #emitInOrder(name: string, ...args: unknown[]) {
    this.#eventQueue = this.#eventQueue
      .then(() => this.#page.owner.emit(name, ...args))
      // As in Electron, an error of a listener is an uncaught exception.
      .catch((error) =>
        setImmediate(() => {
          throw error
        })
      )
  }
}

function loadError(text: string, url: string) {
  const description = text.replace("net::", "")
  const code = errorCodes[description] ?? -2
  const error = Object.assign(new Error(`${description} (${code}) loading '${url}'`), {
    code: description,
    errno: code,
    url
  })
  return { description, code, error }
}
