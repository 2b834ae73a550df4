// Where the cloud is. No address of a real one is built in.

import { homedir } from "node:os"
import { join } from "node:path"
import { isSecure } from "#common/loopback.ts"
import { LOCAL_BACKEND } from "#common/product.ts"

export interface CloudSettings {
  backend: string
  /** The review product's API. */
  orrinford?: string | undefined
  /** The model gateway. */
  gateway?: string | undefined
  /** The sign-in service, which also serves stored files. */
  authURL?: string | undefined
  publicKey?: string | undefined
  /** The desktop renews the tokens, and the client only uses them. */
  managed: boolean
  /** Holds the saved sign-in. The main process and the agent server share it. */
  directory: string
}

/** What every operation works with. */
export interface Cloud {
  readonly config: CloudSettings & { fetch: typeof fetch }
  /** In normal form. A saved sign-in is valid for this text only. */
  readonly backend: string
  /** When the model gateway's last call read the account's usage. */
  lastActive: number
  /** For each selection of each conversation, the number of the latest write. */
  readonly selectionTurns: Map<string, number>
  /** What transfers have lately seen of a project. Any other change of files empties it. */
  readonly latexListings: Map<string, Promise<LatexListing>>
}

export type LatexListing = Map<string, "file" | "folder">

export function settings(environment = process.env): CloudSettings {
  const read = (name: string) => environment[name] || undefined
  const dataHome = read("XDG_DATA_HOME") ?? join(homedir(), ".local", "share")
  return {
    backend: read("RZ_BACKEND_URL") ?? LOCAL_BACKEND,
    orrinford: read("RZ_ORRINFORD_URL"),
    gateway: read("QUORVEL_MODEL_GATEWAY_URL"),
    authURL: read("RZ_AUTH_URL"),
    publicKey: read("RZ_AUTH_PUBLIC_KEY"),
    managed: read("QUORVEL_SESSION_MANAGED") === "desktop",
    directory: read("QUORVEL_AUTH_DIR") ?? join(dataHome, "kestrune", "quorvel")
  }
}

/** A service's base in normal form, if it is one that tokens may be sent to. */
export function endpoint(value: string) {
  const url = new URL(value)
  if (!isSecure(url) || url.username || url.password || url.search || url.hash)
    throw new Error("Quorvel地址必须使用 HTTPS（本机测试允许 HTTP），且不能包含凭证或查询参数")
  // Not `href`: it keeps a bare "?" or "#", which would swallow every path that is appended.
  return url.origin + url.pathname.replace(/\/$/, "")
}

/** Where the sign-in service's other routes begin. Its setting may name the part that signs in. */
export const accountBase = (authURL: string) => endpoint(authURL).replace(/\/auth\/v1$/, "")

/** Where a refresh token is exchanged for a new pair. */
export const tokenURL = (authURL: string) => `${accountBase(authURL)}/auth/v1/token?grant_type=refresh_token`
