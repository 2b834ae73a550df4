// One name for a remote repository, however its address is written.

/** "host/path"; nothing for an address that names no other computer. */
export function normalizeRemote(address: string): string | undefined {
  const [host, path] = parts(address.trim()) ?? []
  const name = path
    ?.replace(/^\/+/, "")
    .replace(/\.git\/?$/, "")
    .replace(/\/+$/, "")
  return host && name ? `${host.toLowerCase()}/${name}` : undefined
}

function parts(address: string) {
  const url = URL.parse(address)
  if (url !== null) return url.protocol === "file:" ? undefined : [url.hostname, url.pathname]
  // user@host:path
  return /^(?:[^@/:]+@)?([^/:]+):(.+)$/.exec(address)?.slice(1)
}
