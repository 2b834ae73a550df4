// Tells addresses on this computer or in the user's own network from public ones. Web pages must not lead the agent there.

import { lookup as resolveHost } from "node:dns"
import { lookup } from "node:dns/promises"
import { BlockList, isIPv6 } from "node:net"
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

/** Resolves host names too. Returns false for a name that can't be resolved. */
export async function isInOwnNetwork(url: string, findAddresses = findAllAddresses) {
  const host = URL.parse(url)?.hostname.replace(/^\[|\]$/g, "") ?? ""
  if (host === "" || isLoopback(host)) return host !== ""
  const found = await findAddresses(host).catch(() => [])
  return found.some(({ address }) => isOwnAddress(address))
}

const findAllAddresses = (host: string) => lookup(host, { all: true })

/**
 * Refuses to connect to the user's own network: a name can have another address than when `isInOwnNetwork` looked it up.
 * Behind a proxy, the proxy resolves names.
 */
export const fetchPublic = makeFetch((host, options, callback) =>
  resolveHost(host, { ...options, all: true }, (error, found) => {
    const [first] = found ?? []
    if (error !== null || first === undefined) callback(error, [])
    else if (found.some(({ address }) => isOwnAddress(address)))
      callback(new Error(`${host} now leads to this computer or the user's own network`), [])
    else if (options.all) callback(null, found)
    else callback(null, first.address, first.family)
  })
)
