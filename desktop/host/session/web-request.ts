// The program's rules for the requests of a partition. As in Electron, there is at most one listener of each kind.

import { EventEmitter } from "node:events"
import type { Protocol } from "devtools-protocol"

export type RequestDetails = Pick<
  Electron.OnHeadersReceivedListenerDetails,
  "id" | "url" | "method" | "resourceType" | "referrer" | "timestamp" | "webContentsId"
> & { webContents?: object }

type Answer = Electron.CallbackResponse & Electron.BeforeSendResponse & Electron.HeadersReceivedResponse
type Question = "onBeforeRequest" | "onBeforeSendHeaders" | "onHeadersReceived"
type Notice = "onCompleted" | "onErrorOccurred"
type Listener = ((details: object, answer: (answer: Answer) => void) => void) & {
  /** Headers that the listener adds to all requests. If this is set, the listener must not do anything else. */
  always?: Record<string, string>
}
type Filter = Partial<Electron.WebRequestFilter>
type Rule = { filter: Filter; listener: Listener }

export class WebRequest {
  readonly changes = new EventEmitter<{ changed: [] }>().setMaxListeners(0)
  readonly #rules = new Map<Question | Notice, Rule>()

  onBeforeRequest = this.#setter("onBeforeRequest")
  onBeforeSendHeaders = this.#setter("onBeforeSendHeaders")
  onHeadersReceived = this.#setter("onHeadersReceived")
  onCompleted = this.#setter("onCompleted")
  onErrorOccurred = this.#setter("onErrorOccurred")

  /** The headers that the browser adds to every request without asking the program. */
  get constantHeaders(): Record<string, string> {
    return this.#rules.get("onBeforeSendHeaders")?.listener.always ?? {}
  }

  /**
   * The requests that the browser must intercept for these rules. It reports each of them with its complete body, so
   * there should be as few as possible.
   */
  patterns(): Protocol.Fetch.RequestPattern[] {
    return [
      ...this.#patternsOf("onBeforeRequest", "Request"),
      ...this.#patternsOf("onBeforeSendHeaders", "Request"),
      ...this.#patternsOf("onHeadersReceived", "Response")
    ]
  }

  #patternsOf(question: Question, requestStage: Protocol.Fetch.RequestStage): Protocol.Fetch.RequestPattern[] {
    const rule = this.#rules.get(question)
    if (!rule || rule.listener.always) return []
    const { urls = [], types = [] } = rule.filter
    const onlyDocuments = types.length > 0 && types.every((type) => /^(main|sub)Frame$/.test(type))
    return (urls.length > 0 ? urls : ["<all_urls>"]).map((url) => ({
      requestStage,
      urlPattern: toBrowserPattern(url),
      ...(onlyDocuments && { resourceType: "Document" })
    }))
  }

  ask<Details extends RequestDetails>(question: Question, details: Details): Promise<Answer> {
    const listener = this.#listenerFor(question, details)
    return new Promise((answer) => (listener ? listener(details, answer) : answer({})))
  }

  emitEvent<Details extends RequestDetails>(notice: Notice, details: Details): void {
    this.#listenerFor(notice, details)?.(details, () => undefined)
  }

  #listenerFor(kind: Question | Notice, { url, resourceType }: RequestDetails): Listener | undefined {
    const rule = this.#rules.get(kind)
    if (rule?.listener.always) return undefined
    const { urls = [], excludeUrls = [], types = [] } = rule?.filter ?? {}
    const isMatch = (pattern: string) => matches(pattern, url)
    if ((urls.length > 0 && !urls.some(isMatch)) || excludeUrls.some(isMatch)) return undefined
    return types.length === 0 || types.some((type) => type === resourceType) ? rule?.listener : undefined
  }

  #setter(kind: Question | Notice) {
    return (...args: [Listener | null] | [Filter, Listener | null]) => {
      const [filter, listener] = args.length === 1 ? [{}, args[0]] : args
      if (listener) this.#rules.set(kind, { filter, listener })
      else this.#rules.delete(kind)
      this.changes.emit("changed")
    }
  }
}

/** Converts a match pattern to the browser's format. The result may match more than the pattern. */
function toBrowserPattern(pattern: string): string {
  // The program's private schemes have other names in the browser.
  if (!/^(\*|https?):/.test(pattern)) return "*"
  return pattern.replace("://*.", "://*").replace(/^.+?:\/\/[^/]*/, "$&*")
}

/**
 * Checks an address against a match pattern such as `*://*.example.org/*`. A host without a port matches every port.
 */
function matches(pattern: string, address: string): boolean {
  if (pattern === "<all_urls>") return true
  const [, scheme, host = "", port = "*", path = ""] = /^(.+?):\/\/([^/]*?)(?::(\d+|\*))?(\/.*)$/.exec(pattern) ?? []
  const url = URL.parse(address)
  if (!url || !(scheme === "*" ? /^https?:$/.test(url.protocol) : url.protocol === `${scheme}:`)) return false
  const hostFits =
    host === "*" || host === url.hostname || (host.startsWith("*.") && `.${url.hostname}`.endsWith(host.slice(1)))
  const pathPattern = new RegExp(`^${path.replace(/[^\w*]/g, "\\$&").replaceAll("*", ".*")}$`)
  return hostFits && (port === "*" || port === url.port) && pathPattern.test(url.pathname + url.search)
}
