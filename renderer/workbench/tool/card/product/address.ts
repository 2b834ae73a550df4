/** Of a picture that a service offers. Nothing for one that could lead elsewhere than it says. */
export function secureAddress(value: unknown) {
  const url = typeof value === "string" ? URL.parse(value) : null
  return url?.protocol === "https:" && !url.username && !url.password ? url : undefined
}

/** Also keeps the page from asking computers of the user's own network. */
export function publicAddress(value: unknown) {
  const url = secureAddress(value)
  const isPublic = url?.hostname.includes(".") && !/(^[\d.]+|\.local|\.localhost)\.?$/.test(url.hostname)
  return isPublic && !url?.port ? url : undefined
}
