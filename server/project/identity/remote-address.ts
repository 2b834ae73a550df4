// Normalizes the address of a remote repository, so that different spellings compare as equal.

/** Returns "host/path", or undefined if the address is a local path. */
export function normalizeRemote(address: string): string | undefined {
  const [host, path] = splitAddress(address.trim()) ?? []
  const name = path
    ?.replace(/^\/+/, "")
    .replace(/\.git\/?$/, "")
    .replace(/\/+$/, "")
  return host && name ? `${host.toLowerCase()}/${name}` : undefined
}

function splitAddress(address: string) {
  const url = URL.parse(address)
  if (url !== null) return url.protocol === "file:" ? undefined : [url.hostname, url.pathname]
  // user@host:path
  return /^(?:[^@/:]+@)?([^/:]+):(.+)$/.exec(address)?.slice(1)
}
