/** Returns the URL of an image from a service. Undefined unless it uses https and has no credentials. */
export function secureAddress(value: unknown) {
  const url = typeof value === "string" ? URL.parse(value) : null
  return url?.protocol === "https:" && !url.username && !url.password ? url : undefined
}

/** Also excludes addresses in the user's local network, so that the page never sends requests there. */
export function publicAddress(value: unknown) {
  const url = secureAddress(value)
  const isPublic = url?.hostname.includes(".") && !/(^[\d.]+|\.local|\.localhost)\.?$/.test(url.hostname)
  return isPublic && !url?.port ? url : undefined
}
