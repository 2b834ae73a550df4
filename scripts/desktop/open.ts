// Opens the app on Electron where its binary can be had and runs, else on desktop/host with an installed browser.

import { spawnSync, type StdioOptions } from "node:child_process"
import { existsSync, readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { findBrowser, hasDisplay, sandboxSwitches, utf8Locale } from "#desktop/host/machine.ts"
import { run } from "../run.ts"
import { provide } from "../system-packages.ts"

const root = join(import.meta.dirname, "../..")
const electronPackage = join(root, "node_modules", "electron")
// Kept until the next `npm ci`, since each of the two has its own cookies and page storage.
const choiceFile = join(electronPackage, "chosen.txt")
// The terminals of some editors set it, and Electron would then be plain Node.
const { ELECTRON_RUN_AS_NODE: _, ...env } = process.env

// As a command: `node open.ts <folder> [switches]`.
if (import.meta.main) process.exitCode = await openDesktop(process.argv.slice(3), process.argv[2])

/** Nobody could see a window without a display, but a program may drive it. */
export const wantsWindow = (args: string[]) =>
  hasDisplay() || env["DESKTOP_HOST_HEADLESS"] === "1" || args.some((arg) => arg.startsWith("--remote-debugging-port"))

/** Runs the "main" of a folder's package.json until the app ends, and gives its exit code. */
export async function openDesktop(args: string[], folder = root): Promise<number> {
  if (chooseElectron())
    return run(electronBinary(), [folder, ...sandboxSwitches, ...args], { env: { ...env, ...utf8Locale() } }).ended
  if (env["DESKTOP_HOST"] === "electron" && hasDisplay()) return fail("Electron can't be had here.")
  if (!provide("browser")) return 1
  if (!hasDisplay())
    console.error(
      "There is no display, so the window is not shown. --remote-debugging-port lets you drive it; Ctrl+C ends it."
    )
  const host = join(root, "desktop", "host", "main.ts")
  // The channel carries nothing: by its end the app knows that this process has been killed.
  const stdio: StdioOptions = ["inherit", "inherit", "inherit", "ipc"]
  return run(process.execPath, ["--disable-warning=ExperimentalWarning", host, folder, ...args], {
    env: { ...env, ...utf8Locale() },
    stdio
  }).ended
}

function chooseElectron(): boolean {
  const wanted = env["DESKTOP_HOST"]
  if (wanted === "chromium" || !hasDisplay()) return false
  const earlier = existsSync(choiceFile) ? readFileSync(choiceFile, "utf8") : undefined
  if (earlier === "electron") return true
  if (earlier && wanted !== "electron" && findBrowser()) return false

  const runs = fetchElectron()
  if (!runs && wanted !== "electron" && findBrowser())
    console.error(
      "Electron can't be had here, so the installed browser is used. DESKTOP_HOST=electron tries again and says why."
    )
  try {
    writeFileSync(choiceFile, runs ? "electron" : "chromium")
  } catch (error) {
    console.error(`The choice can't be kept, so the next start makes it anew: ${String(error)}`)
  }
  return runs
}

function fetchElectron(): boolean {
  console.error(
    "Fetching Electron (once; ELECTRON_MIRROR names a nearer source, DESKTOP_HOST=chromium does without) ..."
  )
  // Without Electron the installed browser does, so the reason matters only to those who insist.
  const stdio = env["DESKTOP_HOST"] === "electron" || !findBrowser() ? "inherit" : "ignore"
  const fetched = spawnSync(process.execPath, [join(import.meta.dirname, "fetch-electron.ts")], { stdio })
  if (fetched.status !== 0) return false
  const args = [...sandboxSwitches, "--version"]
  return (
    spawnSync(electronBinary(), args, { env, stdio: ["ignore", "ignore", "inherit"], timeout: 20_000 }).status === 0
  )
}

function electronBinary(): string {
  return join(electronPackage, "dist", readFileSync(join(electronPackage, "path.txt"), "utf8"))
}

function fail(message: string): number {
  console.error(message)
  return 1
}
