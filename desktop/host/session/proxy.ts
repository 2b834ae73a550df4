// Implements `resolveProxy` with the proxy settings of Windows and macOS, because browsers don't tell which proxy they
// use. On Linux, these settings are variables.

import { execFile } from "node:child_process"
import { join } from "node:path"
import { promisify } from "node:util"
import { isInNetwork } from "#common/network/proxy.ts"
import { logFailure } from "#desktop/host/failure.ts"

interface ProxySettings {
  /** Maps a scheme or "socks" to a host and port. */
  proxies: Record<string, string | undefined>
  /** Hosts that are reached directly: names, addresses with a prefix length, and patterns with "*". */
  exceptions: string[]
}

const WINDOWS_KEY = "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings"
/** The settings are needed for every connection, and reading them starts a program. */
const MAX_AGE_MS = 3000

let cached: { readAt: number; settings: Promise<ProxySettings> } | undefined

/** Returns a route in the format of a proxy script, such as "PROXY 127.0.0.1:7890", or "" on a failure. */
export async function resolveProxy(address: string): Promise<string> {
  if (!cached || Date.now() - cached.readAt > MAX_AGE_MS) cached = { readAt: Date.now(), settings: readSettings() }
  const settings = await cached.settings.catch(logFailure("read the proxy settings"))
  return settings ? routeTo(address, settings) : ""
}

async function readSettings(): Promise<ProxySettings> {
  const read = async (program: string, ...args: string[]) =>
    (await promisify(execFile)(program, args, { windowsHide: true })).stdout
  if (process.platform === "darwin") return parseMacSettings(await read("/usr/sbin/scutil", "--proxy"))
  if (process.platform !== "win32") return { proxies: {}, exceptions: [] }
  return parseWindowsSettings(
    await read(join(process.env["SystemRoot"] ?? "", "System32", "reg.exe"), "query", WINDOWS_KEY)
  )
}

/** `text` is the output of `reg query`. */
export function parseWindowsSettings(text: string): ProxySettings {
  const values = valuesIn(text, /^ +(\w+) +REG_\w+ +(.+?)\s*$/gm)
  const servers = values["ProxyEnable"] === "0x1" ? (values["ProxyServer"] ?? "").split(";").filter(Boolean) : []
  const proxies = servers.flatMap((server) => {
    const [, kind, address = ""] = /^(?:(\w+)=)?(?:\w+:\/\/)?(.+?)\/?$/.exec(server.trim()) ?? []
    // A proxy without a scheme is for all addresses.
    return (kind ? [kind] : ["http", "https"]).map((name) => [name, address])
  })
  return { proxies: Object.fromEntries(proxies), exceptions: (values["ProxyOverride"] ?? "").split(/[;,\s]+/) }
}

/** `text` is the output of `scutil --proxy`. */
export function parseMacSettings(text: string): ProxySettings {
  const values = valuesIn(text, /^ {2}(\w+) : (.+)$/gm)
  const proxies = ["http", "https", "socks"].flatMap((kind) => {
    const name = kind.toUpperCase()
    const isOn = values[`${name}Enable`] === "1" && values[`${name}Proxy`]
    return isOn ? [[kind, `${values[`${name}Proxy`]}:${values[`${name}Port`]}`]] : []
  })
  const exceptions = Array.from(text.matchAll(/^ {4}\d+ : (.+)$/gm), ([, pattern = ""]) => pattern)
  if (values["ExcludeSimpleHostnames"] === "1") exceptions.push("<local>")
  return { proxies: Object.fromEntries(proxies), exceptions }
}

const valuesIn = (text: string, line: RegExp): Record<string, string | undefined> =>
  Object.fromEntries(Array.from(text.matchAll(line), ([, name, value]) => [name, value]))

export function routeTo(address: string, { proxies, exceptions }: ProxySettings): string {
  const { protocol, hostname } = new URL(address)
  const host = hostname.replace(/^\[|\]$/g, "")
  if (["localhost", "127.*", "::1", ...exceptions].some((pattern) => matchesPattern(host, pattern))) return "DIRECT"
  const proxy = proxies[protocol.slice(0, -1)]
  if (proxy) return `PROXY ${proxy}`
  return proxies["socks"] ? `SOCKS5 ${proxies["socks"]}` : "DIRECT"
}

export function matchesPattern(host: string, pattern: string): boolean {
  if (pattern === "<local>") return !/[.:]/.test(host)
  if (isInNetwork(host, pattern)) return true
  const names = pattern.replace(/^\./, "*.").replace(/[^\w*]/g, "\\$&")
  return new RegExp(`^${names.replaceAll("*", ".*")}$`, "i").test(host)
}
