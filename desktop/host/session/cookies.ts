import { EventEmitter } from "node:events"
import type { Protocol } from "devtools-protocol"
import type { Channel } from "#desktop/host/browser/channel.ts"
import { toBrowserURL } from "#desktop/host/browser/scheme.ts"
import { createEvent, type Like } from "#desktop/host/electron-like.ts"
import { logFailure } from "#desktop/host/failure.ts"

/** Cookies can only be accessed through a page of their partition. */
type Partition = { withPage<Value>(work: (channel: Channel) => Promise<Value>): Promise<Value> }

const FLUSH_MARK = { url: "https://flush.invalid/", name: "flush", value: "1" }

const sameSites = { no_restriction: "None", lax: "Lax", strict: "Strict" } as const
const sameSiteNames = { None: "no_restriction", Lax: "lax", Strict: "strict" } as const

export class Cookies extends EventEmitter implements Like<Electron.Cookies> {
  readonly #partition: Partition
  #knownCookies: Map<string, Electron.Cookie> | undefined
  #watching = false

  constructor(partition: Partition) {
    super()
    this.#partition = partition
    this.on("newListener", (name) => name === "changed" && !this.#watching && void this.#watch())
  }

  async get({ url, domain, ...exact }: Electron.CookiesGetFilter): Promise<Electron.Cookie[]> {
    const { cookies } = await this.#partition.withPage((channel) =>
      url ? channel.send("Network.getCookies", { urls: [toBrowserURL(url)] }) : channel.send("Network.getAllCookies")
    )
    const keys = ["name", "path", "secure", "session", "httpOnly"] as const
    return cookies
      .filter((cookie) => keys.every((key) => exact[key] === undefined || exact[key] === cookie[key]))
      .filter((cookie) => !domain || `.${cookie.domain}`.endsWith(`.${domain.replace(/^\./, "")}`))
      .map(toElectronCookie)
  }

  async set({
    url,
    name = "",
    value = "",
    domain,
    sameSite = "lax",
    expirationDate,
    ...flags
  }: Electron.CookiesSetDetails) {
    const cookie = {
      ...flags,
      name,
      value,
      url: toBrowserURL(url),
      ...(domain && { domain: domain.replace(/^\.?/, ".") }),
      ...(sameSite !== "unspecified" && { sameSite: sameSites[sameSite] }),
      ...(expirationDate !== undefined && { expires: expirationDate })
    }
    const { success } = await this.#partition.withPage((channel) => channel.send("Network.setCookie", cookie))
    if (!success) throw new Error("Failed to set cookie")
  }

  /** Deletes by domain and path. With the address alone, the browser would keep a cookie of a parent domain or path. */
  async remove(url: string, name: string) {
    for (const { domain = "", path = "/" } of await this.get({ url, name }))
      await this.#partition.withPage((channel) => channel.send("Network.deleteCookies", { name, domain, path }))
  }

  /** The browser has no command to write its cookies to disk, but does so before it confirms that one was deleted. */
  async flushStore() {
    await this.set(FLUSH_MARK)
    await this.remove(FLUSH_MARK.url, FLUSH_MARK.name)
  }

  /** Compares the cookies twice a second while there is a listener, because the browser has no event for changes. */
  async #watch() {
    this.#watching = true
    await this.#compare().catch(logFailure("compare the cookies"))
    this.#watching = this.listenerCount("changed") > 0
    if (this.#watching) setTimeout(() => void this.#watch(), 500)
    else this.#knownCookies = undefined
  }

  async #compare() {
    const now = new Map(
      (await this.get({}))
        .filter(({ domain }) => domain !== new URL(FLUSH_MARK.url).hostname)
        .map((cookie) => [`${cookie.domain} ${cookie.path} ${cookie.name}`, cookie])
    )
    const before = this.#knownCookies ?? now
    this.#knownCookies = now
    for (const [key, cookie] of before) if (!now.has(key)) this.emit("changed", createEvent(), cookie, "explicit", true)
    for (const [key, cookie] of now) {
      const replaced = before.get(key)
      if (replaced?.value === cookie.value) continue
      if (replaced) this.emit("changed", createEvent(), replaced, "overwrite", true)
      this.emit("changed", createEvent(), cookie, "inserted", false)
    }
  }
}

function toElectronCookie(cookie: Protocol.Network.Cookie): Electron.Cookie {
  const { name, value, domain, path, secure, httpOnly, session, expires, sameSite } = cookie
  return {
    name,
    value,
    domain,
    path,
    secure,
    httpOnly,
    session,
    hostOnly: !domain.startsWith("."),
    sameSite: sameSite ? sameSiteNames[sameSite] : "unspecified",
    ...(!session && { expirationDate: expires })
  }
}
