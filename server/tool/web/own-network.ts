// Detects addresses on this computer or in the user's own network, to which web pages must not redirect the agent.

import { lookup } from "node:dns/promises"
import { BlockList, isIPv6 } from "node:net"
import { isLoopback } from "#common/loopback.ts"

const privateRanges = new BlockList()
// Without 198.18.0.0/15, from which some proxies assign an address to every public host name.
for (const [address, length] of [
  ["0.0.0.0", 8],
  ["10.0.0.0", 8],
  ["100.64.0.0", 10],
  ["127.0.0.0", 8],
  ["169.254.0.0", 16],
  ["172.16.0.0", 12],
  ["192.168.0.0", 16]
] as const)
  privateRanges.addSubnet(address, length)
for (const [address, length] of [
  ["::", 127],
  ["fc00::", 7],
  ["fe80::", 10]
] as const)
  privateRanges.addSubnet(address, length, "ipv6")

/** Resolves host names too. Returns false for a name that can't be resolved. */
export async function isInOwnNetwork(url: string, findAddresses = findAllAddresses) {
  const host = URL.parse(url)?.hostname.replace(/^\[|\]$/g, "") ?? ""
  if (host === "" || isLoopback(host)) return host !== ""
  const found = await findAddresses(host).catch(() => [])
  return found.some(({ address }) => privateRanges.check(address, isIPv6(address) ? "ipv6" : "ipv4"))
}

const findAllAddresses = (host: string) => lookup(host, { all: true })
