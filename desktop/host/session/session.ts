// A partition with the cookies, permissions, downloads and request rules of its pages.

import { EventEmitter } from "node:events"
import http from "node:http"
import https from "node:https"
import { join } from "node:path"
import { getPath, program } from "#desktop/host/app/program.ts"
import { browser } from "#desktop/host/browser/browser.ts"
import type { Channel } from "#desktop/host/browser/channel.ts"
import { handlerOf, protocol } from "#desktop/host/browser/scheme.ts"
import type { Like } from "#desktop/host/electron-like.ts"
import { logFailure } from "#desktop/host/failure.ts"
import { Cookies } from "#desktop/host/session/cookies.ts"
import { download } from "#desktop/host/session/download.ts"
import { fileResponse } from "#desktop/host/session/file.ts"
import { netLog } from "#desktop/host/session/net-log.ts"
import { holdForLogin, lockedProxy } from "#desktop/host/session/proxy-login.ts"
import { resolveProxy } from "#desktop/host/session/proxy.ts"
import { WebRequest } from "#desktop/host/session/web-request.ts"
import { Frame } from "#desktop/host/window/frame.ts"

type RequestOptions = http.RequestOptions & { redirect?: string; session?: { webRequest: WebRequest } }
type PermissionDetails = { requestingUrl: string; isMainFrame: boolean }
type RequestHandler = (
  contents: object,
  permission: string,
  answer: (granted: boolean) => void,
  details: PermissionDetails
) => void
type CheckHandler = (contents: object | null, permission: string, origin: string, details: PermissionDetails) => boolean
type OwnMembers = "cookies" | "webRequest" | "protocol" | "setPermissionRequestHandler" | "setPermissionCheckHandler"

const partitions = new Map<string, Session>()
let emptyPageCount = 0

export const session = {
  fromPartition(name: string): Session {
    const partition = name || "persist:default"
    const found = partitions.get(partition) ?? new Session(partition)
    partitions.set(partition, found)
    return found
  },
  get defaultSession(): Session {
    return session.fromPartition("")
  }
}

export const net = {
  async fetch(input: string | Request, init?: RequestInit): Promise<Response> {
    if (lockedProxy(typeof input === "string" ? input : input.url)) return new Response(null, { status: 407 })
    return session.defaultSession.fetch(input, init)
  },
  request
}

export class Session extends EventEmitter implements Like<Electron.Session, OwnMembers> {
  readonly partition: string
  readonly cookies = new Cookies(this)
  readonly webRequest = new WebRequest()
  readonly protocol = protocol
  readonly netLog = netLog
  readonly #pages = new Set<Channel>()
  #openingEmptyPage: Promise<unknown> | undefined
  #userAgent: string | undefined
  #requestHandler: RequestHandler | null = null
  #checkHandler: CheckHandler | null = null

  constructor(partition: string) {
    super()
    this.partition = partition
  }

  getUserAgent = () => this.#userAgent ?? program.userAgent
  setUserAgent = (userAgent: string) => void (this.#userAgent = userAgent)
  setPermissionRequestHandler = (handler: RequestHandler | null) => void (this.#requestHandler = handler)
  setPermissionCheckHandler = (handler: CheckHandler | null) => void (this.#checkHandler = handler)
  isPersistent = () => this.partition.startsWith("persist:")
  getStoragePath = () => this.storagePath
  /** The browser's spelling checker can't be controlled. */
  getSpellCheckerLanguages = () => []
  setSpellCheckerLanguages() {}
  resolveProxy = resolveProxy
  downloadURL = (url: string) => this.download(url)

  /** The folder in which Electron would store the partition. Programs use this name to distinguish partitions. */
  get storagePath() {
    return this.isPersistent()
      ? join(getPath("sessionData"), "Partitions", this.partition.replace("persist:", ""))
      : null
  }

  /**
   * Refuses redirects that would be left to the program. The response doesn't tell its address, and its body can't
   * cancel the request: only the signal can.
   */
  async fetch(input: string | Request, init?: RequestInit): Promise<Response> {
    const request = new Request(input, init)
    const { body, status, statusText, headers } = await this.send(request)
    if (request.redirect === "manual" && status >= 300 && status < 400 && headers.has("location"))
      throw new Error("Redirect was cancelled")
    return new Response(body && withoutCancel(body), { status, statusText, headers })
  }

  async send(request: Request): Promise<Response> {
    const { url, headers } = request
    if (url.startsWith("file:")) return fileResponse(new URL(url), headers.get("range"))
    const handler = handlerOf(url)
    if (handler) return handler(request)
    const cookies = request.credentials === "omit" || !url.startsWith("http") ? [] : await this.cookies.get({ url })
    if (cookies.length > 0) headers.set("cookie", cookies.map(({ name, value }) => `${name}=${value}`).join("; "))
    if (!headers.has("user-agent")) headers.set("user-agent", this.getUserAgent())
    return fetch(request)
  }

  clearCache = () => this.withPage((page) => page.send("Network.clearBrowserCache"))

  clearStorageData = () =>
    this.withPage(async (page) => {
      await page.send("Network.clearBrowserCookies")
      // An invalid origin stands for all origins.
      await page.send("Storage.clearDataForOrigin", { origin: "*", storageTypes: "all" })
    })

  download(url: string, contents?: object) {
    download(this, url, contents).catch(logFailure("download"))
  }

  requestPermission(contents: object, permission: string, requestingUrl: string, answer: (granted: boolean) => void) {
    if (this.#requestHandler) this.#requestHandler(contents, permission, answer, { requestingUrl, isMainFrame: true })
    else answer(true)
  }

  checkPermission(contents: object | null, permission: string, origin: string, requestingUrl: string): boolean {
    return this.#checkHandler?.(contents, permission, origin, { requestingUrl, isMainFrame: true }) ?? true
  }

  addPage(page: Channel) {
    this.#pages.add(page)
    page.on("ended", () => this.#pages.delete(page))
  }

  /**
   * Runs a command for the whole partition, which is only possible through one of its pages. If there is none, an
   * invisible empty page is opened.
   */
  async withPage<Value>(work: (channel: Channel) => Promise<Value>): Promise<Value> {
    while (this.#pages.size === 0 && this.#openingEmptyPage) await this.#openingEmptyPage
    const [page] = this.#pages
    if (page) return work(page)
    const done = Frame.withAny(async (frame) => {
      const address = `about:blank#anchor-${++emptyPageCount}`
      await frame.call("add", -emptyPageCount, this.partition, { address })
      const { channel } = await browser.claim(({ url }) => url === address)
      this.addPage(channel)
      frame.once("vacated", () => this.#pages.delete(channel))
      return work(channel)
    })
    this.#openingEmptyPage = Promise.allSettled([done]).then(() => (this.#openingEmptyPage = undefined))
    return done
  }
}

function withoutCancel(body: ReadableStream<Uint8Array>) {
  const reader = body.getReader()
  return new ReadableStream<Uint8Array>({
    async pull(controller) {
      const { done, value } = await reader.read()
      if (done) controller.close()
      else controller.enqueue(value)
    }
  })
}

/**
 * Implements `net.request`, which the update client still uses instead of `net.fetch`. Node's request has the same
 * events, but returns redirects instead of following them.
 */
function request({ session, redirect: _, ...options }: RequestOptions) {
  const clientRequest = (options.protocol === "http:" ? http : https).request(options)
  const { method, path, protocol } = clientRequest
  const url = new URL(path, `${protocol}//${clientRequest.getHeader("host")}`).href
  const details = { id: 0, url, method, resourceType: "other", referrer: "", timestamp: Date.now() } as const
  if (session) holdForLogin(clientRequest, session, url)
  void session?.webRequest
    .ask("onBeforeRequest", details)
    .then(({ cancel }) => cancel && clientRequest.destroy(new Error("net::ERR_BLOCKED_BY_CLIENT")))
  return clientRequest
}
