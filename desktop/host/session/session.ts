// A partition: the cookies, permissions, downloads and request rules of the pages that live in it.

import { EventEmitter } from "node:events"
import { join } from "node:path"
import { getPath, program } from "#desktop/host/app/program.ts"
import { browser } from "#desktop/host/browser/browser.ts"
import type { Channel } from "#desktop/host/browser/channel.ts"
import { handlerOf, protocol } from "#desktop/host/browser/scheme.ts"
import { report } from "#desktop/host/failure.ts"
import type { Like } from "#desktop/host/like.ts"
import { Cookies } from "#desktop/host/session/cookies.ts"
import { download } from "#desktop/host/session/download.ts"
import { fileResponse } from "#desktop/host/session/file.ts"
import { netLog } from "#desktop/host/session/net-log.ts"
import { request } from "#desktop/host/session/request.ts"
import { WebRequest } from "#desktop/host/session/web-request.ts"
import { Frame } from "#desktop/host/window/frame.ts"

type Asking = { requestingUrl: string; isMainFrame: boolean }
type RequestHandler = (
  contents: object,
  permission: string,
  answer: (granted: boolean) => void,
  details: Asking
) => void
type CheckHandler = (contents: object | null, permission: string, origin: string, details: Asking) => boolean
type Own = "cookies" | "webRequest" | "protocol" | "setPermissionRequestHandler" | "setPermissionCheckHandler"

const partitions = new Map<string, Session>()
let anchorCount = 0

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
  fetch: (input: string | Request, init?: RequestInit) => session.defaultSession.fetch(input, init),
  request
}

export class Session extends EventEmitter implements Like<Electron.Session, Own> {
  readonly partition: string
  readonly cookies = new Cookies(this)
  readonly webRequest = new WebRequest()
  readonly protocol = protocol
  readonly netLog = netLog
  readonly #pages = new Set<Channel>()
  #anchoring: Promise<unknown> | undefined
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
  downloadURL = (url: string) => this.download(url)

  /** Where Electron would keep it. Programs tell partitions apart by this name. */
  get storagePath() {
    return this.isPersistent()
      ? join(getPath("sessionData"), "Partitions", this.partition.replace("persist:", ""))
      : null
  }

  async fetch(input: string | Request, init?: RequestInit): Promise<Response> {
    const request = new Request(input, init)
    const { url, headers } = request
    if (url.startsWith("file:")) return fileResponse(new URL(url), headers.get("range"))
    const handler = handlerOf(url)
    if (handler) return handler(request)
    const cookies = request.credentials === "omit" || !url.startsWith("http") ? [] : await this.cookies.get({ url })
    if (cookies.length > 0) headers.set("cookie", cookies.map(({ name, value }) => `${name}=${value}`).join("; "))
    if (!headers.has("user-agent")) headers.set("user-agent", this.getUserAgent())
    return fetch(request)
  }

  clearCache = () => this.throughPage((page) => page.send("Network.clearBrowserCache"))

  clearStorageData = () =>
    this.throughPage(async (page) => {
      await page.send("Network.clearBrowserCookies")
      // What is no origin stands for all of them.
      await page.send("Storage.clearDataForOrigin", { origin: "*", storageTypes: "all" })
    })

  download(url: string, contents?: object) {
    download(this, url, contents).catch(report("download"))
  }

  requestPermission(contents: object, permission: string, requestingUrl: string, answer: (granted: boolean) => void) {
    if (this.#requestHandler) this.#requestHandler(contents, permission, answer, { requestingUrl, isMainFrame: true })
    else answer(true)
  }

  checkPermission(contents: object | null, permission: string, origin: string, requestingUrl: string): boolean {
    return this.#checkHandler?.(contents, permission, origin, { requestingUrl, isMainFrame: true }) ?? true
  }

  join(page: Channel) {
    this.#pages.add(page)
    page.on("ended", () => this.#pages.delete(page))
  }

  /** Commands for a whole partition travel through one of its pages. Without any, it gets an empty one that is not shown. */
  async throughPage<Value>(work: (channel: Channel) => Promise<Value>): Promise<Value> {
    while (this.#pages.size === 0 && this.#anchoring) await this.#anchoring
    const [page] = this.#pages
    if (page) return work(page)
    const done = Frame.borrow(async (frame) => {
      const address = `about:blank#anchor-${++anchorCount}`
      await frame.call("add", -anchorCount, this.partition, { address })
      const { channel } = await browser.claim(({ url }) => url === address)
      this.join(channel)
      frame.once("vacated", () => this.#pages.delete(channel))
      return work(channel)
    })
    this.#anchoring = Promise.allSettled([done]).then(() => (this.#anchoring = undefined))
    return done
  }
}
