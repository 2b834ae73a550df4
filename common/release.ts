// What whoever publishes a build tells it: where newer versions are. A build without it never asks the network.

import { isRecord } from "#common/json.ts"
import { isSecure } from "#common/loopback.ts"

interface Release {
  /** Names the feed's file and the package's tag, such as "latest" or "beta". */
  channel: string
  /** The folder with the feed of the desktop app, its downloads and "manifest.json". Ends with a slash. */
  downloads?: string
  /** This macOS build replaces its own bundle, so its updates are only announced. */
  macBundleUpdater?: boolean
  /** Where an agent server that was installed by itself finds its newer versions. */
  server?: ServerRelease
}

export interface ServerRelease {
  /** Has the repository "kestrune" and the tap "tap" on the source host. */
  organisation: string
  /** Addresses; what stands behind them is fixed. */
  sourceApi: string
  rawFiles: string
  homebrew: string
  chocolatey: string
  installScript: string
  /** The SHA-256 of the install script, as `sha256sum` prints it. */
  installScriptChecksum: string
}

const ADDRESSES = ["sourceApi", "rawFiles", "homebrew", "chocolatey", "installScript", "installScriptChecksum"] as const

/** A published build has the description compiled in; any other can be given one by the environment. */
export const release = parseRelease(process.env["QUORVEL_RELEASE"])

export function parseRelease(text: string | undefined): Release | undefined {
  if (!text) return undefined
  const given: unknown = JSON.parse(text)
  if (!isRecord(given)) throw new Error("QUORVEL_RELEASE must be a JSON object")
  const { downloads, macBundleUpdater, server } = given
  return {
    channel: textOf(given, "channel"),
    ...(downloads !== undefined && { downloads: `${addressOf(given, "downloads").replace(/\/*$/, "")}/` }),
    ...(macBundleUpdater === true && { macBundleUpdater }),
    ...(isRecord(server) && { server: parseServer(server) })
  }
}

function parseServer(server: Record<string, unknown>): ServerRelease {
  const addresses = Object.fromEntries(ADDRESSES.map((name) => [name, addressOf(server, name)]))
  return { organisation: textOf(server, "organisation"), ...(addresses as Omit<ServerRelease, "organisation">) }
}

function textOf(given: Record<string, unknown>, name: string) {
  const value = given[name]
  if (typeof value === "string" && value !== "") return value
  throw new Error(`QUORVEL_RELEASE lacks "${name}"`)
}

function addressOf(given: Record<string, unknown>, name: string) {
  const address = textOf(given, name)
  if (isSecureAddress(address)) return address
  throw new Error(`QUORVEL_RELEASE: "${name}" must be an https address`)
}

/** Programs and their checksums come from there. */
export function isSecureAddress(address: string) {
  const url = URL.parse(address)
  return Boolean(url && isSecure(url))
}
