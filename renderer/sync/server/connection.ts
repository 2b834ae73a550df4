import { wslServerID } from "#common/bridge/wsl.ts"
import type { ServerEntry } from "#common/client/client.ts"

/** An agent server: one that the application has started ("sidecar"), or one that the user has added by its address. */
export type ServerConnection = HttpConnection | SidecarConnection

interface Connection {
  readonly http: ServerEntry
  readonly displayName?: string | undefined
}

export interface HttpConnection extends Connection {
  readonly type: "http"
  /** Whether the credentials come from the address of the page. */
  readonly authToken?: boolean | undefined
}

type SidecarConnection = Connection & { readonly type: "sidecar" } & (
    | { readonly variant: "base" }
    | { readonly variant: "wsl"; readonly distro: string; readonly label: string }
  )

/** Identifies a server in tabs, projects, health checks and bundles. */
export type ServerKey = string

/** A constant, because the port of the local server changes with every start. */
export const LOCAL_SERVER_KEY: ServerKey = "local"

export const ServerConnection = {
  key(connection: ServerConnection): ServerKey {
    if (connection.type === "http") return normalizeServerUrl(connection.http.url) ?? connection.http.url
    return connection.variant === "wsl" ? wslServerID(connection.distro) : LOCAL_SERVER_KEY
  },

  /**
   * Returns whether it is the application's own server. Only that one surely has the files of this computer: a loopback
   * address may be the end of a tunnel to another one.
   */
  builtin: (connection: ServerConnection) => connection.type === "sidecar" && connection.variant === "base"
}

/** Returns the address in a normalized form, or undefined if it is invalid. */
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

/** Two entries with the same key can share their requests. The key contains the password, so it must not be logged. */
export const accessKey = ({ url, username = "", password = "" }: ServerEntry) => `${url}\n${username}\n${password}`
