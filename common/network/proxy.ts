// Reads the proxy from the environment in the same way as curl and git.

import { BlockList, isIPv4 } from "node:net"
import { unescape } from "node:querystring"
import { isWebAddress } from "#common/network/web-address.ts"

type Environment = Readonly<Record<string, string | undefined>>

const DEFAULT_PORTS: Record<string, number | undefined> = { "http:": 80, "https:": 443 }

/** Returns an empty text if no proxy is set. */
export function proxyFor(scheme: "http" | "https", environment: Environment) {
  const names = [`${scheme}_proxy`, "all_proxy"].flatMap((name) => [name, name.toUpperCase()])
  const address = names.map((name) => environment[name]?.trim()).find(Boolean) ?? ""
  if (address === "" || isWebAddress(address)) return address
  // Other programs accept an address without a scheme, such as "127.0.0.1:7890". "socks5h" means that the proxy
  // resolves host names, which our client always leaves to the proxy.
  return address.includes("://") ? address.replace(/^socks5h:/i, "socks5:") : `http://${address}`
}

/**
 * Returns the name and password for a proxy that asks for them. Returns undefined if it isn't the one of the environment,
 * as no other may get the password.
 */
export function proxyLogin(host: string, port: number, environment: Environment) {
  const proxies = (["https", "http"] as const).map((scheme) => URL.parse(proxyFor(scheme, environment)))
  const proxy = proxies.find(
    (url) => url?.username && url.hostname === host && (Number(url.port) || DEFAULT_PORTS[url.protocol]) === port
  )
  // Unlike `decodeURIComponent`, this accepts a "%" that begins no code, and codes that aren't UTF-8.
  return proxy && { username: unescape(proxy.username), password: unescape(proxy.password) }
}

/** Whether the host is an IPv4 address in a network such as "10.0.0.0/8", which macOS shortens to "10/8". */
export function isInNetwork(host: string, network: string) {
  const [, start, bits] = /^(\d{1,3}(?:\.\d{1,3}){0,3})\/(\d+)$/.exec(network) ?? []
  const address = `${start}.0.0.0`.split(".", 4).join(".")
  if (!isIPv4(host) || !isIPv4(address) || Number(bits) > 32) return false
  const block = new BlockList()
  block.addSubnet(address, Number(bits))
  return block.check(host)
}
