// Implements the program's private schemes. The browser doesn't support new schemes, so `mq://renderer/a` is loaded as
// `http://localhost:6174/a`, and renamed in every address that the main process sees.

import { schemePort } from "#common/network/scheme-port.ts"
import type { Like } from "#desktop/host/electron-like.ts"

type Handler = (request: Request) => Response | Promise<Response>

const handlers = new Map<string, Handler>()
let registrationOpen = true
/** The first origin that was loaded. It becomes `localhost`, and all others become `host.scheme.localhost`. */
let firstOrigin: string | undefined

export const protocol = {
  registerSchemesAsPrivileged() {
    if (!registrationOpen) throw new Error("protocol.registerSchemesAsPrivileged should be called before app is ready")
  },
  handle(scheme: string, handler: Handler) {
    if (handlers.has(scheme)) throw new Error(`Failed to register protocol: ${scheme}`)
    handlers.set(scheme, handler)
  },
  unhandle: (scheme) => void handlers.delete(scheme),
  isProtocolHandled: (scheme) => handlers.has(scheme)
} satisfies Like<Electron.Protocol>

export function closeRegistration(): void {
  registrationOpen = false
}

export function handlerOf(url: string): Handler | undefined {
  return handlers.get(url.slice(0, url.indexOf(":")))
}

export function toBrowserURL(url: string): string {
  const [, scheme = "", host, rest] = /^([^:]+):\/\/([^/?#]*)\/?(.*)$/s.exec(url) ?? []
  if (!handlers.has(scheme)) return url
  firstOrigin ??= `${scheme}://${host}`
  const name = firstOrigin === `${scheme}://${host}` ? "localhost" : `${host}.${scheme}.localhost`
  return `http://${name}:${schemePort}/${rest}`
}

export function fromBrowserURL(url: string): string {
  const [, host, scheme, rest] = browserAddressPattern.exec(url) ?? []
  if (rest === undefined || !firstOrigin) return url
  return (host ? `${scheme}://${host}` : firstOrigin) + rest
}

const browserAddressPattern = new RegExp(`^http://(?:([^/]+)\\.([^./]+)\\.)?localhost:${schemePort}(/.*|)$`, "s")
