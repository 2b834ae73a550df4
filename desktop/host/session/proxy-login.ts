// Node sends the password of the environment's proxy by itself. Electron's `net.request` asks a listener for it, and
// `net.fetch` can't send any.

import type { ClientRequest } from "node:http"
import { proxyFor, proxyLogin } from "#common/network/proxy.ts"
import { matchesPattern } from "#desktop/host/session/proxy.ts"

/** The sessions whose proxy has accepted a login. */
const loggedIn = new WeakSet()

/** Returns the proxy for this address if it wants a password. */
export function lockedProxy(address: string) {
  const { protocol, hostname } = new URL(address)
  if (protocol !== "http:" && protocol !== "https:") return undefined
  const proxy = URL.parse(proxyFor(protocol === "http:" ? "http" : "https", process.env))
  const exceptions = (process.env["no_proxy"] ?? "").split(/[,\s]+/)
  if (!proxy?.username || exceptions.some((pattern) => matchesPattern(hostname, pattern))) return undefined
  const port = Number(proxy.port) || (proxy.protocol === "https:" ? 443 : 80)
  return { isProxy: true, scheme: "basic", host: proxy.hostname, port, realm: "" }
}

/** Sends the request only after a listener of its "login" has given the right password. */
export function holdForLogin(request: ClientRequest, session: object, address: string) {
  const proxy = lockedProxy(address)
  if (!proxy || loggedIn.has(session)) return
  const { end } = request
  const login = proxyLogin(proxy.host, proxy.port, process.env)
  function answer(username?: string, password?: string) {
    if (username === undefined || password === undefined) return request.destroy(new Error("The proxy answers 407"))
    if (username !== login?.username || password !== login.password) return setImmediate(askForLogin)
    loggedIn.add(session)
    return Reflect.apply(end, request, [])
  }
  const askForLogin = () => request.emit("login", proxy, answer) || answer()
  request.end = () => {
    askForLogin()
    return request
  }
}
