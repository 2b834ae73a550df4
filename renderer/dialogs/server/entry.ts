// Between the server form's texts and the entry that is stored.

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

/** Nothing for an address that is none. A user name without a password would never be sent, and is dropped. */
export function entryOf({ url: typed, name, username, password }: ServerFields): HttpConnection | undefined {
  const url = normalizeServerUrl(typed)
  if (!url) return undefined
  const credentials = password ? { password, ...(username && { username }) } : {}
  return { type: "http", http: { url, ...credentials }, ...(name.trim() && { displayName: name.trim() }) }
}

export const isSameEntry = (a: HttpConnection, b: HttpConnection) =>
  accessKey(a.http) === accessKey(b.http) && a.displayName === b.displayName

/** The address to try while it is being typed. A bare word is taken for the beginning of one. */
export function completeAddress(typed: string) {
  const host =
    typed
      .trim()
      .replace(/^\w+:\/\//, "")
      .split("/")[0] ?? ""
  return /localhost|[.:]/.test(host) ? normalizeServerUrl(typed) : undefined
}
