// The proxy that the user's environment names, read as curl and git read it.

/** Empty without one. */
export function proxyFor(scheme: "http" | "https", environment: Readonly<Record<string, string | undefined>>) {
  const names = [`${scheme}_proxy`, "all_proxy"].flatMap((name) => [name, name.toUpperCase()])
  const given = names.map((name) => environment[name]?.trim()).find(Boolean) ?? ""
  if (given === "" || /^https?:\/\//i.test(given)) return given
  // Other programs take "127.0.0.1:7890" for an address. With our client the proxy always looks up the names.
  return given.includes("://") ? given.replace(/^socks5h:/i, "socks5:") : `http://${given}`
}
