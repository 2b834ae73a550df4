// Converts between the fields of the server form and the stored entry.

import { accessKey, type HttpConnection, normalizeServerUrl } from "#renderer/sync/server/connection.ts"

export interface ServerFields {
  url: string
  name: string
  username: string
  password: string
}

export const fieldsOf = (entry?: HttpConnection): ServerFields => ({
  url: entry?.http.url ?? "",
  name: entry?.displayName ?? "",
  username: entry?.http.username ?? "",
  password: entry?.http.password ?? ""
})

/** Returns undefined for an invalid address. A user name without a password would never be sent, so it is dropped. */
export function entryOf({ url: typed, name, username, password }: ServerFields): HttpConnection | undefined {
  const url = normalizeServerUrl(typed)
  if (!url) return undefined
  const credentials = password ? { password, ...(username && { username }) } : {}
  return { type: "http", http: { url, ...credentials }, ...(name.trim() && { displayName: name.trim() }) }
}

export const isSameEntry = (a: HttpConnection, b: HttpConnection) =>
  accessKey(a.http) === accessKey(b.http) && a.displayName === b.displayName

/** Returns the address to check during typing, or undefined for a single word, which may be only its start. */
export function completeAddress(typed: string) {
  const host =
    typed
      .trim()
      .replace(/^\w+:\/\//, "")
      .split("/")[0] ?? ""
  return /localhost|[.:]/.test(host) ? normalizeServerUrl(typed) : undefined
}
