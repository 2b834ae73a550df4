// Reads the cloud's addresses from the environment. No real address is built in.

import { homedir } from "node:os"
import { join } from "node:path"
import { isSecure } from "#common/network/loopback.ts"
import { LOCAL_BACKEND } from "#common/product.ts"

export interface CloudSettings {
  backend: string
  /** The base address of the review product's API. */
  orrinford?: string | undefined
  /** The base address of the model gateway. */
  gateway?: string | undefined
  /** The sign-in service, which also serves stored files. */
  authURL?: string | undefined
  publicKey?: string | undefined
  /** Whether the desktop renews the tokens. The client then only uses them. */
  managed: boolean
  /** The folder of the saved sign-in, which the main process and the agent server share. */
  directory: string
}

interface CloudDependencies {
  fetch: typeof fetch
  /**
   * Renews a token that a service has refused although it is still valid by its expiry date. Returns whether the user is
   * still signed in. Only the main process can do this; the agent's plugin asks it to.
   */
  renewRefusedToken?: ((access: string) => Promise<boolean>) | undefined
}

/** The state that all operations share. */
export interface Cloud {
  readonly config: CloudSettings & CloudDependencies
  /** The normalized address. A saved sign-in is valid only for exactly this text. */
  readonly backend: string
  /** The time at which `modelFetch` last read the account's usage. */
  lastActive: number
  /** The number of the latest write, for each kind of selection and conversation. */
  readonly selectionTurns: Map<string, number>
  /** Recent listings of project files for `transfer`. They are cleared when anything else changes files. */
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

/** Normalizes a base address. Throws if it isn't safe to send tokens there. */
export function endpoint(value: string) {
  const url = new URL(value)
  if (!isSecure(url) || url.username || url.password || url.search || url.hash)
    throw new Error("Quorvel地址必须使用 HTTPS（本机测试允许 HTTP），且不能包含凭证或查询参数")
  // `href` keeps a bare "?" or "#", which would swallow the path that is appended.
  return url.origin + url.pathname.replace(/\/$/, "")
}

/** Returns the base address of the sign-in service, whose setting may end in "/auth/v1". */
export const accountBase = (authURL: string) => endpoint(authURL).replace(/\/auth\/v1$/, "")

/** Returns the address that exchanges a refresh token for new tokens. */
export const tokenURL = (authURL: string) => `${accountBase(authURL)}/auth/v1/token?grant_type=refresh_token`
