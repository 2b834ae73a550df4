// Tells addresses on this computer or in the user's own network from public ones. Web pages must not lead the agent there.

import { lookup } from "node:dns/promises"
import { BlockList, isIP, isIPv6 } from "node:net"
import { networkInterfaces } from "node:os"
import { isLoopback } from "#common/network/loopback.ts"
import { makeFetch } from "#server/runtime/fetch-without-timeout.ts"

const privateRanges = new BlockList()
// Without 198.18.0.0/15, from which some proxies assign an address to every public host name.
for (const [address, length] of [
  ["0.0.0.0", 8],
  ["10.0.0.0", 8],
  ["100.64.0.0", 10],
  ["127.0.0.0", 8],
  ["169.254.0.0", 16],
  ["172.16.0.0", 12],
  ["192.0.0.0", 24],
  ["192.168.0.0", 16],
  ["224.0.0.0", 3]
] as const) {
  privateRanges.addSubnet(address, length)
  // Networks without IPv4 reach its addresses through this prefix.
  privateRanges.addSubnet(`64:ff9b::${address}`, 96 + length, "ipv6")
}
// Tunnels to an IPv4 address.
privateRanges.addSubnet("2001::", 32, "ipv6")
privateRanges.addSubnet("2002::", 16, "ipv6")

const publicIpv6Ranges = new BlockList()
publicIpv6Ranges.addSubnet("2000::", 3, "ipv6")
publicIpv6Ranges.addSubnet("64:ff9b::", 96, "ipv6")
publicIpv6Ranges.addSubnet("::ffff:0:0", 96, "ipv6")

function isOwnAddress(address: string) {
  const isOfThisComputer = Object.values(networkInterfaces()).some((all) => all?.some((one) => one.address === address))
  if (isOfThisComputer || !isIPv6(address)) return isOfThisComputer || privateRanges.check(address)
  return privateRanges.check(address, "ipv6") || !publicIpv6Ranges.check(address, "ipv6")
}

const hostOf = (url: string) => URL.parse(url)?.hostname.replace(/^\[|\]$/g, "") ?? ""

/**
 * Whether an address names this computer or one in the user's own network. Looks up no name, since whoever runs its name
 * server could read the user's text in it.
 */
export function namesOwnNetwork(url: string) {
  const host = hostOf(url)
  return isLoopback(host) || (isIP(host) !== 0 && isOwnAddress(host))
}

/**
 * Looks up where an address leads. `fetch` connects only there, because the name may lead elsewhere a moment later. Behind
 * a proxy, the proxy resolves names.
 */
export async function findSite(url: string) {
  const found = await lookup(hostOf(url), { all: true }).catch((error: NodeJS.ErrnoException) => error)
  const addresses = found instanceof Error ? [] : found.map(({ address }) => address)
  return {
    /** Those on this computer or in the user's own network. */
    ownAddresses: addresses.filter(isOwnAddress).toSorted(),
    fetch: makeFetch((_host, options, callback) => {
      if (found instanceof Error) callback(found, [])
      else if (options.all) callback(null, found)
      else callback(null, found[0]!.address, found[0]!.family)
    })
  }
}
