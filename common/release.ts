// Where a published build finds newer versions. A build without these settings never looks for updates.

import { isRecord } from "#common/json.ts"
import { isSecure } from "#common/network/loopback.ts"

interface Release {
  /** The name of the feed's file and of the package's tag, such as "latest" or "beta". */
  channel: string
  /** The folder with the update feed of the desktop app, its downloads and "manifest.json". Ends with a slash. */
  downloads?: string
  /** This macOS build updates its bundle by other means, so new versions are only announced. */
  macBundleUpdater?: boolean
  /** Where an agent server that was installed separately finds newer versions. */
  server?: ServerRelease
}

export interface ServerRelease {
  /** The organisation on the source host, with the repository "kestrune" and the tap "tap". */
  organisation: string
  /** Addresses of services. The paths below them are fixed. */
  sourceApi: string
  rawFiles: string
  homebrew: string
  chocolatey: string
  installScript: string
  /** The address of the install script's SHA-256, as `sha256sum` prints it. */
  installScriptChecksum: string
}

const ADDRESSES = ["sourceApi", "rawFiles", "homebrew", "chocolatey", "installScript", "installScriptChecksum"] as const

/** Compiled into a published build. Any other build reads it from the environment. */
export const release = parseRelease(process.env["QUORVEL_RELEASE"])

export function parseRelease(text: string | undefined): Release | undefined {
  if (!text) return undefined
  const parsed: unknown = JSON.parse(text)
  if (!isRecord(parsed)) throw new Error("QUORVEL_RELEASE must be a JSON object")
  const { downloads, macBundleUpdater, server } = parsed
  return {
    channel: textOf(parsed, "channel"),
    ...(downloads !== undefined && { downloads: `${addressOf(parsed, "downloads").replace(/\/*$/, "")}/` }),
    ...(macBundleUpdater === true && { macBundleUpdater }),
    ...(isRecord(server) && { server: parseServer(server) })
  }
}

function parseServer(server: Record<string, unknown>): ServerRelease {
  const addresses = Object.fromEntries(ADDRESSES.map((name) => [name, addressOf(server, name)]))
  return { organisation: textOf(server, "organisation"), ...(addresses as Omit<ServerRelease, "organisation">) }
}

function textOf(record: Record<string, unknown>, name: string) {
  const value = record[name]
  if (typeof value === "string" && value !== "") return value
  throw new Error(`QUORVEL_RELEASE lacks "${name}"`)
}

function addressOf(record: Record<string, unknown>, name: string) {
  const address = textOf(record, name)
  if (isSecureAddress(address)) return address
  throw new Error(`QUORVEL_RELEASE: "${name}" must be an https address`)
}

/** Programs and their checksums are downloaded only from secure addresses. */
export function isSecureAddress(address: string) {
  const url = URL.parse(address)
  return Boolean(url && isSecure(url))
}
