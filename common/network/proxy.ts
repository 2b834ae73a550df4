// Reads the proxy from the environment in the same way as curl and git.

import { isWebAddress } from "#common/network/web-address.ts"

/** Returns an empty text if no proxy is set. */
export function proxyFor(scheme: "http" | "https", environment: Readonly<Record<string, string | undefined>>) {
  const names = [`${scheme}_proxy`, "all_proxy"].flatMap((name) => [name, name.toUpperCase()])
  const address = names.map((name) => environment[name]?.trim()).find(Boolean) ?? ""
  if (address === "" || isWebAddress(address)) return address
  // Other programs accept an address without a scheme, such as "127.0.0.1:7890". "socks5h" means that the proxy
  // resolves host names, which our client always leaves to the proxy.
  return address.includes("://") ? address.replace(/^socks5h:/i, "socks5:") : `http://${address}`
}
