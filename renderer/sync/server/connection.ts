import { wslServerID } from "#common/bridge/wsl.ts"
import type { ServerEntry } from "#common/client/client.ts"

/** One agent server: the application's own ("sidecar"), or one that the user added by its address. */
export type ServerConnection = HttpConnection | SidecarConnection

interface Connection {
  readonly http: ServerEntry
  readonly displayName?: string | undefined
}

export interface HttpConnection extends Connection {
  readonly type: "http"
  /** The credentials came with the page's address. */
  readonly authToken?: boolean | undefined
}

type SidecarConnection = Connection & { readonly type: "sidecar" } & (
    | { readonly variant: "base" }
    | { readonly variant: "wsl"; readonly distro: string; readonly label: string }
  )

/** What tabs, projects, health and bundles know a server by. */
export type ServerKey = string

/** A constant, because the local server has another port at every start. */
export const LOCAL_SERVER_KEY: ServerKey = "local"

export const ServerConnection = {
  key(connection: ServerConnection): ServerKey {
    if (connection.type === "http") return normalizeServerUrl(connection.http.url) ?? connection.http.url
    return connection.variant === "wsl" ? wslServerID(connection.distro) : LOCAL_SERVER_KEY
  },

  /** Whether the server sees this computer's files. */
  local(connection: ServerConnection | undefined) {
    if (connection?.type !== "http") return connection?.variant === "base"
    return loopbackHost.test(URL.parse(ServerConnection.key(connection))?.hostname ?? "")
  },

  /** Whether it is the application's own: the one that knows the folders which the app makes for conversations. */
  builtin: (connection: ServerConnection) => connection.type === "sidecar" && connection.variant === "base"
}

/** One form for every way to type an address; nothing for a text that is none. */
export function normalizeServerUrl(typed: string) {
  const text = typed.trim()
  const url = URL.parse(/^[a-z][a-z\d+.-]*:\/\//i.test(text) ? text : `http://${text}`)
  if (url?.protocol !== "http:" && url?.protocol !== "https:") return undefined
  return url.origin + url.pathname.replace(/\/+$/, "")
}

export function serverName(connection: ServerConnection | undefined) {
  if (!connection) return ""
  return connection.displayName || connection.http.url.replace(/^https?:\/\//, "").replace(/\/+$/, "")
}

/** Equal for two entries exactly when their requests are the same. It holds the password: never log it. */
export const accessKey = ({ url, username = "", password = "" }: ServerEntry) => `${url}\n${username}\n${password}`

const loopbackHost = /^(localhost|127(\.\d+){3}|\[::1\])$/
