// Finds out what this computer provides: an installed browser, a display, a locale and the user's folders.

import { spawnSync } from "node:child_process"
import { existsSync, readFileSync, realpathSync, statSync } from "node:fs"
import { homedir } from "node:os"
import { basename, delimiter, join, resolve } from "node:path"
import { type UserFolder, windowsFolder } from "#desktop/host/windows-folders.ts"

export const noBrowserMessage =
  "Quorvel needs a browser for its window: install Chromium, Chrome or Edge (on Debian: apt-get install chromium) and start again."

export function findBrowser(): string | undefined {
  const { env, platform } = process
  const folders = env["PATH"]?.split(delimiter).filter(Boolean) ?? []
  const onPath = browserNames.flatMap((name) =>
    folders.map((at) => join(at, platform === "win32" ? `${name}.exe` : name))
  )
  const configuredPath = env["DESKTOP_HOST_BROWSER"]
  if (configuredPath && existsSync(configuredPath)) return configuredPath
  return [...onPath, ...defaultBrowserPaths()].find(isBrowser)
}

/**
 * Returns false for snaps, and for Ubuntu's script that starts one, because they can't write to the hidden folder with
 * the profile.
 */
function isBrowser(file: string): boolean {
  const stats = statSync(file, { throwIfNoEntry: false })
  if (!stats?.isFile() || basename(realpathSync(file)) === "snap") return false
  return stats.size > 10_000 || !readFileSync(file, "utf8").includes("/snap/bin/")
}

export function hasDisplay(): boolean {
  const { env, platform } = process
  if (env["DESKTOP_HOST_HEADLESS"] === "1") return false
  return platform !== "linux" || Boolean(env["DISPLAY"] || env["WAYLAND_DISPLAY"])
}

/** Returns the folder in which apps store their data. */
export function appDataFolder(): string {
  if (process.platform === "darwin") return join(homedir(), "Library", "Application Support")
  return process.env[process.platform === "win32" ? "APPDATA" : "XDG_CONFIG_HOME"] || join(homedir(), ".config")
}

/** Linux desktops name these folders in the user's language, such as 文档 or 下载. On Windows, they can be moved. */
export function userFolder(key: UserFolder, english: string): string {
  if (process.platform === "win32") return windowsFolder(key) ?? join(homedir(), english)
  const file = join(process.env["XDG_CONFIG_HOME"] || join(homedir(), ".config"), "user-dirs.dirs")
  const localizedPath =
    existsSync(file) && new RegExp(`^XDG_${key}_DIR="(.+)"`, "m").exec(readFileSync(file, "utf8"))?.[1]
  return localizedPath ? resolve(localizedPath.replace("$HOME", homedir)) : join(homedir(), english)
}

/**
 * Returns variables that replace a locale that is not installed or not UTF-8. With such a locale, Chromium can't load
 * any page if the profile's path contains Chinese characters, and shells print these as bytes.
 */
export function utf8Locale(): NodeJS.ProcessEnv {
  if (process.platform !== "linux") return {}
  const { error, stdout, stderr } = spawnSync("locale", ["charmap"], { encoding: "utf8" })
  return error || (stdout.trim() === "UTF-8" && stderr === "") ? {} : { LC_ALL: "C.UTF-8" }
}

/** Chromium refuses to start its sandbox as root. All other users must have it. */
export const sandboxSwitches = process.getuid?.() === 0 ? ["--no-sandbox"] : []

const browserNames = [
  "chromium",
  "chromium-browser",
  "google-chrome-stable",
  "google-chrome",
  "microsoft-edge",
  "msedge"
]

function defaultBrowserPaths(): string[] {
  if (process.platform === "darwin")
    return ["Chromium", "Google Chrome", "Microsoft Edge"].map(
      (name) => `/Applications/${name}.app/Contents/MacOS/${name}`
    )
  const folders = ["PROGRAMFILES", "PROGRAMFILES(X86)", "LOCALAPPDATA"].flatMap((name) => process.env[name] ?? [])
  const files = ["Google/Chrome/Application/chrome.exe", "Microsoft/Edge/Application/msedge.exe"]
  return files.flatMap((file) => folders.map((folder) => join(folder, file)))
}
