// The ways out of a writing page that is shown in a panel of its own.

/** From a document to the list, and from there to where the page came from. */
export function goBack() {
  const url = new URL(location.href)
  if (!url.searchParams.has("doc") && url.pathname !== "/latex") {
    if (history.length > 1) history.back()
    return
  }
  url.pathname = "/"
  for (const name of ["doc", "project", "file"]) url.searchParams.delete(name)
  url.searchParams.set("embed", "1")
  location.assign(url)
}

/** The desktop closes the panel when it sees this address, which must not stay: the page may be shown again. */
export function requestClose() {
  const { href } = location
  const url = new URL(href)
  url.searchParams.set("qv-close", "1")
  history.replaceState(history.state, "", url)
  history.replaceState(history.state, "", href)
}
