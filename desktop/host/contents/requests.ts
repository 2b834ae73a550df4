// Intercepts a page's requests, but only if a navigation guard, a header rule or the connection limit requires it.

import type { Protocol } from "devtools-protocol"
import { enterLane, leaveLane, leaveLanes, streamPatterns } from "#desktop/host/browser/lanes.ts"
import { fromBrowser } from "#desktop/host/browser/scheme.ts"
import type { Navigation } from "#desktop/host/contents/navigation.ts"
import type { Page } from "#desktop/host/contents/page.ts"
import { createEvent } from "#desktop/host/electron-like.ts"
import { logFailure } from "#desktop/host/failure.ts"
import { logRequest } from "#desktop/host/session/net-log.ts"
import type { RequestDetails, WebRequest } from "#desktop/host/session/web-request.ts"

type Paused = Protocol.Fetch.RequestPausedEvent
type ResourceType = Protocol.Network.ResourceType

const resourceTypes: Partial<Record<ResourceType, RequestDetails["resourceType"]>> = {
  Document: "subFrame",
  Stylesheet: "stylesheet",
  Script: "script",
  Image: "image",
  Font: "font",
  Media: "media",
  XHR: "xhr",
  Fetch: "xhr",
  EventSource: "xhr",
  Ping: "ping"
}

const MAX_REDIRECT_CHAINS = 20
let count = 0

export class Requests {
  readonly #page: Page
  readonly #navigation: Navigation
  readonly #rules: WebRequest
  readonly #inLanes: boolean
  readonly #open = new Map<string, RequestDetails & { statusCode?: number }>()
  /** For each recent document, its address and the redirects that have led to it. The newest is the last. */
  #redirectChains: string[][] = []

  constructor(page: Page, navigation: Navigation, rules: WebRequest, inLanes: boolean) {
    this.#page = page
    this.#navigation = navigation
    this.#rules = rules
    this.#inLanes = inLanes
    const { channel } = page
    channel.on("Fetch.requestPaused", (paused) => void this.#decide(paused).catch(logFailure("pass a request on")))
    channel.on("Network.requestWillBeSent", ({ requestId, request, type = "Other", frameId, redirectResponse }) => {
      this.#open.set(requestId, this.#describe(request, type, frameId))
      if (type === "Document") this.#follow(request.url, redirectResponse?.url)
    })
    channel.on("Network.responseReceived", ({ requestId, response }) => {
      Object.assign(this.#open.get(requestId) ?? {}, { statusCode: response.status })
    })
    channel.on("Network.loadingFinished", ({ requestId }) => this.#ended(requestId))
    channel.on("Network.loadingFailed", ({ requestId, errorText }) => this.#ended(requestId, errorText))
    channel.on("Page.frameNavigated", ({ frame }) => {
      if (frame.parentId) return
      // There are no events for the end of the previous document's requests.
      leaveLanes(page)
      for (const id of this.#open.keys()) if (id !== frame.loaderId) this.#open.delete(id)
    })

    const update = () => void this.intercept().catch(logFailure("follow the request rules"))
    rules.changes.on("changed", update)
    channel.on("ended", () => {
      rules.changes.off("changed", update)
      leaveLanes(page)
    })
  }

  redirectsTo = (url: string) => this.#redirectChains.findLast((chain) => chain.at(-1) === url)

  #follow(address: string, from: string | undefined) {
    const redirects = (from && this.redirectsTo(fromBrowser(from))) || []
    this.#redirectChains = [
      ...this.#redirectChains.filter((other) => other !== redirects),
      [...redirects, fromBrowser(address)]
    ].slice(-MAX_REDIRECT_CHAINS)
  }

  /** Each call replaces the previous patterns and headers. */
  intercept(): Promise<unknown> {
    const { channel, frame, owner } = this.#page
    const patterns: Protocol.Fetch.RequestPattern[] = [
      { resourceType: "Document" },
      ...(this.#inLanes ? streamPatterns : []),
      ...this.#rules.patterns()
    ]
    return Promise.all([
      channel.send("Fetch.enable", { patterns }),
      frame.call("addHeaders", owner.id, this.#rules.constantHeaders)
    ])
  }

  async #decide(paused: Paused) {
    const { channel } = this.#page
    const { requestId, request, resourceType, frameId, responseStatusCode, responseErrorReason } = paused
    const details = this.#describe(request, resourceType, frameId)
    if (responseErrorReason) return channel.send("Fetch.continueRequest", { requestId })
    if (responseStatusCode !== undefined) return this.#decideResponse(paused, details, responseStatusCode)

    if (details.resourceType === "mainFrame" && this.#refused(paused))
      return channel.send("Fetch.failRequest", { requestId, errorReason: "Aborted" })
    const before = await this.#rules.ask("onBeforeRequest", details)
    const sending = await this.#rules.ask("onBeforeSendHeaders", { ...details, requestHeaders: { ...request.headers } })
    if (before.cancel || sending.cancel)
      return channel.send("Fetch.failRequest", { requestId, errorReason: "BlockedByClient" })
    if (before.redirectURL) {
      const responseHeaders = [{ name: "location", value: before.redirectURL }]
      return channel.send("Fetch.fulfillRequest", { requestId, responseCode: 307, responseHeaders })
    }
    const url = this.#lane(paused)
    return channel.send("Fetch.continueRequest", {
      requestId,
      ...(url !== request.url && { url }),
      ...(sending.requestHeaders && { headers: headerList(sending.requestHeaders) })
    })
  }

  async #decideResponse(paused: Paused, details: RequestDetails, statusCode: number) {
    const { channel } = this.#page
    const { requestId, responseHeaders: received = [], responseStatusText = "" } = paused
    const responseHeaders: Record<string, string[]> = {}
    for (const { name, value } of received) responseHeaders[name] = [...(responseHeaders[name] ?? []), value]
    const unchanged = JSON.stringify(responseHeaders)
    const statusLine = `HTTP/1.1 ${statusCode} ${responseStatusText}`
    const answer = await this.#rules.ask("onHeadersReceived", { ...details, statusCode, statusLine, responseHeaders })
    if (answer.cancel) return channel.send("Fetch.failRequest", { requestId, errorReason: "BlockedByClient" })
    if (!answer.responseHeaders || JSON.stringify(answer.responseHeaders) === unchanged)
      return channel.send("Fetch.continueRequest", { requestId })
    return channel.send("Fetch.continueResponse", {
      requestId,
      responseCode: statusCode,
      responsePhrase: responseStatusText || "OK",
      responseHeaders: headerList(answer.responseHeaders)
    })
  }

  #refused({ request, redirectedRequestId }: Paused): boolean {
    if (!redirectedRequestId && !this.#navigation.byPage) return false
    const url = fromBrowser(request.url + (request.urlFragment ?? ""))
    const event = createEvent({ url, isSameDocument: false, isMainFrame: true })
    this.#page.owner.emit(redirectedRequestId ? "will-redirect" : "will-navigate", event, url, false, true)
    return event.defaultPrevented
  }

  #lane({ request: { url, method }, networkId }: Paused): string {
    return this.#inLanes && method !== "OPTIONS" && networkId ? enterLane(this.#page, networkId, url) : url
  }

  #describe(request: Protocol.Network.Request, type: ResourceType, frameId: string | undefined): RequestDetails {
    const { owner, targetId } = this.#page
    return {
      id: ++count,
      url: fromBrowser(request.url).replace(/\/\/n\d+\.lane\.localhost:/, "//127.0.0.1:"),
      method: request.method,
      resourceType: type === "Document" && frameId === targetId ? "mainFrame" : (resourceTypes[type] ?? "other"),
      referrer: fromBrowser(request.headers["Referer"] ?? ""),
      timestamp: Date.now(),
      webContentsId: owner.id,
      webContents: owner
    }
  }

  #ended(requestId: string, error?: string) {
    leaveLane(requestId)
    const details = this.#open.get(requestId)
    if (!details) return
    this.#open.delete(requestId)
    logRequest(details, error)
    this.#rules.emitEvent(error ? "onErrorOccurred" : "onCompleted", { ...details, error: error ?? "net::OK" })
  }
}

function headerList(headers: Record<string, string | string[]>): Protocol.Fetch.HeaderEntry[] {
  return Object.entries(headers).flatMap(([name, values]) => [values].flat().map((value) => ({ name, value })))
}
