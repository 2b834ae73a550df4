// The program's rules for the requests of one partition: at most one listener of each kind, as in Electron.

import { EventEmitter } from "node:events"
import type { Protocol } from "devtools-protocol"

export type RequestDetails = Pick<
  Electron.OnHeadersReceivedListenerDetails,
  "id" | "url" | "method" | "resourceType" | "referrer" | "timestamp" | "webContentsId"
> & { webContents?: object }

type Answer = Electron.CallbackResponse & Electron.BeforeSendResponse & Electron.HeadersReceivedResponse
type Question = "onBeforeRequest" | "onBeforeSendHeaders" | "onHeadersReceived"
type Notice = "onCompleted" | "onErrorOccurred"
type Listener = (details: object, answer: (answer: Answer) => void) => void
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

  /** The requests that the browser must hold up for these rules. */
  patterns(): Protocol.Fetch.RequestPattern[] {
    const asksBefore = this.#rules.has("onBeforeRequest") || this.#rules.has("onBeforeSendHeaders")
    return [
      ...(asksBefore ? [{ requestStage: "Request" as const }] : []),
      ...(this.#rules.has("onHeadersReceived") ? [{ requestStage: "Response" as const, ...this.#onlyDocuments() }] : [])
    ]
  }

  #onlyDocuments(): { resourceType?: "Document" } {
    const types = this.#rules.get("onHeadersReceived")?.filter.types ?? []
    return types.length > 0 && types.every((type) => /^(main|sub)Frame$/.test(type)) ? { resourceType: "Document" } : {}
  }

  ask<Details extends RequestDetails>(question: Question, details: Details): Promise<Answer> {
    const listener = this.#listenerFor(question, details)
    return new Promise((answer) => (listener ? listener(details, answer) : answer({})))
  }

  tell<Details extends RequestDetails>(notice: Notice, details: Details): void {
    this.#listenerFor(notice, details)?.(details, () => undefined)
  }

  #listenerFor(kind: Question | Notice, { url, resourceType }: RequestDetails): Listener | undefined {
    const rule = this.#rules.get(kind)
    const { urls = [], excludeUrls = [], types = [] } = rule?.filter ?? {}
    const fits = (pattern: string) => matches(pattern, url)
    if ((urls.length > 0 && !urls.some(fits)) || excludeUrls.some(fits)) return undefined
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

/** A match pattern such as `*://*.example.org/*`. A host without a port stands for every port. */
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
