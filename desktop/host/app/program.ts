// The program that is being run: its package, command-line switches and folders.

import { readFileSync } from "node:fs"
import { homedir, tmpdir } from "node:os"
import { join, resolve } from "node:path"
import electron from "electron/package.json" with { type: "json" }
import type { Like } from "#desktop/host/electron-like.ts"
import { appDataFolder, userFolder } from "#desktop/host/machine.ts"

type Package = { name: string; productName?: string; version: string; main: string }

const unknownVersion = "Chrome/0.0.0.0"
const root = resolve(process.argv[1] ?? ".")
const packageJson: Package = JSON.parse(readFileSync(join(root, "package.json"), "utf8"))

export const program = {
  root,
  main: join(root, packageJson.main),
  name: packageJson.productName ?? packageJson.name,
  version: packageJson.version,
  isReady: false,
  userAgent: ""
}
program.userAgent = defaultUserAgent()

/**
 * Adds the browser's version to the user agent. Electron knows it before the start, but here the browser has to report
 * it first.
 */
export function setBrowserVersion(userAgent: string) {
  const [version = ""] = /Chrome\/\S+/.exec(userAgent) ?? []
  program.userAgent =
    program.userAgent === plainUserAgent() ? userAgent : program.userAgent.replace(unknownVersion, version)
}

/** Throws Electron's error for functions that are used before the app is ready. */
export function requireReady(message: string) {
  if (!program.isReady) throw new Error(message)
}

export const switches = new Map<string, string>()
for (const argument of process.argv.slice(2)) {
  const [, name, value = ""] = /^--([^=]+)(?:=(.*))?$/s.exec(argument) ?? []
  if (name) switches.set(name, value)
}

export const commandLine = {
  appendSwitch: (name, value = "") => void switches.set(name, value),
  removeSwitch: (name) => void switches.delete(name),
  hasSwitch: (name) => switches.has(name),
  getSwitchValue: (name) => switches.get(name) ?? ""
} satisfies Like<Electron.CommandLine>

export function getPath(name: string): string {
  const path = chosenPaths.get(name) ?? defaultPaths[name]?.()
  if (!path) throw new Error(`Failed to get '${name}' path`)
  return path
}

export function setPath(name: string, path: string): void {
  chosenPaths.set(name, path)
}

/** Contains the names of the app and of Electron, like Electron's own user agent, until the app removes them. */
function defaultUserAgent() {
  const { name, version } = program
  return plainUserAgent(` ${name}/${version}`, ` Electron/${electron.version}`)
}

function plainUserAgent(app = "", host = "") {
  const systems: Partial<Record<NodeJS.Platform, string>> = {
    darwin: "Macintosh; Intel Mac OS X 10_15_7",
    win32: "Windows NT 10.0; Win64; x64"
  }
  const system = systems[process.platform] ?? "X11; Linux x86_64"
  return `Mozilla/5.0 (${system}) AppleWebKit/537.36 (KHTML, like Gecko)${app} ${unknownVersion}${host} Safari/537.36`
}

const chosenPaths = new Map<string, string>()

const defaultPaths: Record<string, () => string> = {
  home: homedir,
  temp: tmpdir,
  exe: () => process.execPath,
  appData: appDataFolder,
  userData: () => resolve(switches.get("user-data-dir") || join(getPath("appData"), program.name)),
  sessionData: () => getPath("userData"),
  logs: () => join(getPath("userData"), "logs"),
  crashDumps: () => join(getPath("userData"), "Crashpad"),
  desktop: () => userFolder("DESKTOP", "Desktop"),
  documents: () => userFolder("DOCUMENTS", "Documents"),
  downloads: () => userFolder("DOWNLOAD", "Downloads"),
  pictures: () => userFolder("PICTURES", "Pictures")
}
