// Intercepts a page's requests, but only if a navigation guard, a header rule or the connection limit requires it.

import type { Protocol } from "devtools-protocol"
import { enterLane, leaveLane, leaveLanes, streamPatterns } from "#desktop/host/browser/lanes.ts"
import { fromBrowserURL } from "#desktop/host/browser/scheme.ts"
import type { Navigation } from "#desktop/host/contents/navigation.ts"
import type { Page } from "#desktop/host/contents/page.ts"
import { createEvent, emitAndCheckPrevented } from "#desktop/host/electron-like.ts"
import { logFailure } from "#desktop/host/failure.ts"
import { hasDisplay } from "#desktop/host/machine.ts"
import { logRequest } from "#desktop/host/session/net-log.ts"
import type { RequestDetails, WebRequest } from "#desktop/host/session/web-request.ts"

type PausedRequest = Protocol.Fetch.RequestPausedEvent
type ResourceType = Protocol.Network.ResourceType

/**
 * `Document` stands for frames inside the page here, because `#describe` picks out the main frame
 * before it looks in this table. Types that are missing become "other".
 */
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
/**
 * Shared by the requests of all pages, so an id is not repeated between them. Each call of
 * `#describe` takes a new one, so the descriptions of one request at different stages have
 * different ids.
 */
let count = 0

export class Requests {
  readonly #page: Page
  readonly #navigation: Navigation
  readonly #rules: WebRequest
  readonly #usesLanes: boolean
  /**
   * Keyed by the network's request id, not by the `id` in the details. The status code is added
   * when the response arrives.
   */
  readonly #openRequests = new Map<string, RequestDetails & { statusCode?: number }>()
  /** For each recent document, its address and the redirects that have led to it. The newest is the last. */
  #redirectChains: string[][] = []
  readonly #dispositions = new Map<string, string>()
  readonly #requestsWithLogin = new Set<string>()

  constructor(page: Page, navigation: Navigation, rules: WebRequest, usesLanes: boolean) {
    this.#page = page
    this.#navigation = navigation
    this.#rules = rules
    this.#usesLanes = usesLanes
    const { channel } = page
    channel.on(
      "Fetch.requestPaused",
      (paused) => void this.#handleRequest(paused).catch(logFailure("pass a request on"))
    )
    channel.on("Fetch.authRequired", this.#askForLogin)
    // A redirected request is reported again under the same id, so its entry is replaced by one
    // with the new address.
    channel.on("Network.requestWillBeSent", ({ requestId, request, type = "Other", frameId, redirectResponse }) => {
      this.#openRequests.set(requestId, this.#describe(request, type, frameId))
      if (type === "Document") this.#recordRedirect(request.url, redirectResponse?.url)
    })
    channel.on("Network.responseReceived", ({ requestId, response }) => {
      // Header names are compared without regard to case, because servers and protocol versions
      // spell them differently.
      const header = Object.entries(response.headers).find(([name]) => /^content-disposition$/i.test(name))
      if (header) this.#dispositions.set(fromBrowserURL(response.url), header[1])
      Object.assign(this.#openRequests.get(requestId) ?? {}, { statusCode: response.status })
    })
    channel.on("Network.loadingFinished", ({ requestId }) => this.#handleEnd(requestId))
    channel.on("Network.loadingFailed", ({ requestId, errorText }) => this.#handleEnd(requestId, errorText))
    channel.on("Page.frameNavigated", ({ frame }) => {
      if (frame.parentId) return
      // There are no events for the end of the previous document's requests.
      leaveLanes(page)
      // The id of a document's own request equals its loader id. That request is still running at
      // this point, so it must stay for `#handleEnd` to report it.
      for (const id of this.#openRequests.keys()) if (id !== frame.loaderId) this.#openRequests.delete(id)
    })

    const update = () => void this.intercept().catch(logFailure("follow the request rules"))
    // The rules belong to the session and can change while the page is open, so the patterns and
    // headers are sent again each time.
    rules.changes.on("changed", update)
    channel.on("ended", () => {
      rules.changes.off("changed", update)
      leaveLanes(page)
    })
  }

  dispositionOf = (url: string) => this.#dispositions.get(url)
  /**
   * Searches from the newest chain, because the same address may have been reached more than once.
   */
  redirectsTo = (url: string) => this.#redirectChains.findLast((chain) => chain.at(-1) === url)

  /**
   * A redirect extends the chain that ends with `from`, and the longer chain replaces it as the
   * newest. If A leads to B and B to C, the list goes from [A] to [A, B] to [A, B, C]. Without a
   * known origin, a new chain starts. Beyond 20 chains, the oldest is dropped.
   */
  #recordRedirect(address: string, from: string | undefined) {
    const redirects = (from && this.redirectsTo(fromBrowserURL(from))) || []
    this.#redirectChains = [
      ...this.#redirectChains.filter((other) => other !== redirects),
      [...redirects, fromBrowserURL(address)]
    ].slice(-MAX_REDIRECT_CHAINS)
  }

  /** Each call replaces the previous patterns and headers. */
  intercept(): Promise<unknown> {
    const { channel, frame, owner } = this.#page
    // Documents are paused even without any rule, because `#announceNavigation` must be able to
    // stop a navigation before it is sent.
    const patterns: Protocol.Fetch.RequestPattern[] = [
      { resourceType: "Document" },
      ...(this.#usesLanes ? streamPatterns : []),
      ...this.#rules.patterns()
    ]
    return Promise.all([
      channel.send("Fetch.enable", { patterns, handleAuthRequests: true }),
      frame.call("addHeaders", owner.id, this.#rules.constantHeaders)
    ])
  }

  /**
   * The browser pauses a request before it is sent and, if a pattern asks for it, again when its
   * response arrives. Only the second pause has a status code or an error reason. Each path must
   * answer the pause, or the request would hang.
   */
  async #handleRequest(paused: PausedRequest) {
    const { channel } = this.#page
    const { requestId, request, resourceType, frameId, responseStatusCode, responseErrorReason } = paused
    const details = this.#describe(request, resourceType, frameId)
    // The request has already failed, so there is nothing to ask the rules, and continuing lets
    // the page see the failure.
    if (responseErrorReason) return channel.send("Fetch.continueRequest", { requestId })
    if (responseStatusCode !== undefined) return this.#handleResponse(paused, details, responseStatusCode)

    if (details.resourceType === "mainFrame" && this.#announceNavigation(paused).defaultPrevented)
      return channel.send("Fetch.failRequest", { requestId, errorReason: "Aborted" })
    // Both rules are asked before either answer is applied, so `onBeforeSendHeaders` is also asked
    // about a request that `onBeforeRequest` cancels or redirects. Cancelling takes precedence
    // over a redirect, and a redirect over changed headers.
    const requestAnswer = await this.#rules.ask("onBeforeRequest", details)
    const headersAnswer = await this.#rules.ask("onBeforeSendHeaders", {
      ...details,
      requestHeaders: { ...request.headers }
    })
    if (requestAnswer.cancel || headersAnswer.cancel)
      return channel.send("Fetch.failRequest", { requestId, errorReason: "BlockedByClient" })
    if (requestAnswer.redirectURL) {
      // Status 307 makes the browser repeat the request with the same method and body, so a POST
      // stays a POST.
      const responseHeaders = [{ name: "location", value: requestAnswer.redirectURL }]
      return channel.send("Fetch.fulfillRequest", { requestId, responseCode: 307, responseHeaders })
    }
    // Comes after every refusal and redirect above, so that only a request that is really sent
    // enters a lane.
    const url = this.#laneURL(paused)
    return channel.send("Fetch.continueRequest", {
      requestId,
      ...(url !== request.url && { url }),
      ...(headersAnswer.requestHeaders && { headers: headerList(headersAnswer.requestHeaders) })
    })
  }

  async #handleResponse(paused: PausedRequest, details: RequestDetails, statusCode: number) {
    const { channel } = this.#page
    const { requestId, responseHeaders: received = [], responseStatusText = "" } = paused
    const responseHeaders: Record<string, string[]> = {}
    // A header can occur several times, so values are collected: two `set-cookie` lines become one
    // entry with two values, in the order received.
    for (const { name, value } of received) responseHeaders[name] = [...(responseHeaders[name] ?? []), value]
    // Written down before the rules are asked, because a listener may change the object in place,
    // and a later comparison with the object itself would then find no difference.
    const originalHeaders = JSON.stringify(responseHeaders)
    const statusLine = `HTTP/1.1 ${statusCode} ${responseStatusText}`
    const answer = await this.#rules.ask("onHeadersReceived", { ...details, statusCode, statusLine, responseHeaders })
    if (answer.cancel) return channel.send("Fetch.failRequest", { requestId, errorReason: "BlockedByClient" })
    if (!answer.responseHeaders || JSON.stringify(answer.responseHeaders) === originalHeaders)
      return channel.send("Fetch.continueRequest", { requestId })
    return channel.send("Fetch.continueResponse", {
      requestId,
      responseCode: statusCode,
      responsePhrase: responseStatusText || "OK",
      responseHeaders: headerList(answer.responseHeaders)
    })
  }

  /**
   * If no listener answers, the browser asks the user in a dialog. Without a display, nobody could see that, so the
   * request fails as in Electron.
   */
  readonly #askForLogin = ({ requestId, request, resourceType, authChallenge }: Protocol.Fetch.AuthRequiredEvent) => {
    const { channel, owner } = this.#page
    const { source, origin, scheme, realm } = authChallenge
    const { protocol, hostname: host, port } = new URL(origin)
    const details = {
      url: fromBrowserURL(request.url),
      isRequestForNavigation: resourceType === "Document",
      firstAuthAttempt: !this.#requestsWithLogin.has(requestId)
    }
    // Recorded only after `details` has been built, so the first challenge of a request counts as
    // the first attempt, and a repeated one, as after a wrong password, doesn't.
    this.#requestsWithLogin.add(requestId)
    const defaultPort = protocol === "https:" ? 443 : 80
    const challenger = { isProxy: source === "Proxy", scheme, host, port: Number(port) || defaultPort, realm }
    const respond = (authChallengeResponse: Protocol.Fetch.AuthChallengeResponse) =>
      void channel
        .send("Fetch.continueWithAuth", { requestId, authChallengeResponse })
        .catch(logFailure("answer a login"))
    // Only a missing value cancels the login; an empty password is still sent.
    const answer = (username?: string, password?: string) =>
      respond(
        username === undefined || password === undefined
          ? { response: "CancelAuth" }
          : { response: "ProvideCredentials", username, password }
      )
    // A listener that prevents the default takes over the answer and may call `answer` later. The
    // request waits until then.
    if (!emitAndCheckPrevented(owner, "login", details, challenger, answer))
      respond({ response: hasDisplay() ? "Default" : "CancelAuth" })
  }

  /** Tells the listeners of a navigation that the page has started. One of them may prevent it. */
  #announceNavigation({ request, redirectedRequestId }: PausedRequest) {
    // The protocol reports the fragment separately from the address, so it is joined on again for
    // the listeners.
    const url = fromBrowserURL(request.url + (request.urlFragment ?? ""))
    const event = createEvent({ url, isSameDocument: false, isMainFrame: true })
    const isRedirect = redirectedRequestId !== undefined
    // A load started by the program causes no `will-navigate`, but its redirects are announced. If
    // nothing is emitted, the event comes back unprevented and the request goes on.
    if (isRedirect || this.#navigation.isStartedByPage)
      this.#page.owner.emit(isRedirect ? "will-redirect" : "will-navigate", event, url, false, true)
    return event
  }

  /**
   * A lane is left by the network id when the request ends, so a request without one keeps its
   * address, as do preflight requests.
   */
  #laneURL({ request: { url, method }, networkId }: PausedRequest): string {
    return this.#usesLanes && method !== "OPTIONS" && networkId ? enterLane(this.#page, networkId, url) : url
  }

  #describe(request: Protocol.Network.Request, type: ResourceType, frameId: string | undefined): RequestDetails {
    const { owner, targetId } = this.#page
    return {
      id: ++count,
      url: fromBrowserURL(request.url).replace(/\/\/n\d+\.lane\.localhost:/, "//127.0.0.1:"),
      method: request.method,
      resourceType: type === "Document" && frameId === targetId ? "mainFrame" : (resourceTypes[type] ?? "other"),
      referrer: fromBrowserURL(request.headers["Referer"] ?? ""),
      timestamp: Date.now(),
      webContentsId: owner.id,
      webContents: owner
    }
  }

  #handleEnd(requestId: string, error?: string) {
    // Done before the lookup, so the lane is also left by a request whose entry was dropped when
    // the page changed its document.
    leaveLane(requestId)
    const details = this.#openRequests.get(requestId)
    if (!details) return
    this.#openRequests.delete(requestId)
    logRequest(details, error)
    this.#rules.emitEvent(error ? "onErrorOccurred" : "onCompleted", { ...details, error: error ?? "net::OK" })
  }
}

/**
 * Undoes the grouping by name: `{ a: "1", b: ["2", "3"] }` becomes three entries, one for `a` and
 * two for `b`.
 */
function headerList(headers: Record<string, string | string[]>): Protocol.Fetch.HeaderEntry[] {
  return Object.entries(headers).flatMap(([name, values]) => [values].flat().map((value) => ({ name, value })))
}
