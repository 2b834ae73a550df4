// Opens the app on Electron, and finds out whether that can be had and works on this computer.

import { spawnSync } from "node:child_process"
import { randomUUID } from "node:crypto"
import { existsSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { findBrowser, sandboxSwitches } from "#desktop/host/machine.ts"
import { run } from "#scripts/run.ts"
import { endTree, hasGroups } from "#server/runtime/process/tree.ts"
import { say } from "../texts.mjs"

/** The `electron` package, too, takes the binary from there. */
const ownFolder = process.env["ELECTRON_OVERRIDE_DIST_PATH"]
const folder = ownFolder || join(import.meta.dirname, "../../node_modules/electron/dist")
const names: Partial<Record<NodeJS.Platform, string>> = {
  darwin: "Electron.app/Contents/MacOS/Electron",
  win32: "electron.exe"
}
const electron = join(folder, names[process.platform] ?? "electron")
// Kept until the next `npm ci`, since Electron and the browser each have their own cookies and page storage.
const choiceFile = join(folder, "../chosen.txt")

/** On the first run, a virus scanner reads 200 MB. */
const FIRST_RUN_LIMIT_MS = 180_000
const WINDOW_LIMIT_MS = 60_000

/** What has shown the window at earlier starts. */
export const earlierChoice = () => read(choiceFile)

/**
 * Gives the app's exit code. Gives nothing when Electron can't show a window, and has said why: the app reports its first
 * one by writing the file that is named in its environment.
 */
export async function openOnElectron(args: string[], env: NodeJS.ProcessEnv): Promise<number | undefined> {
  const hasWorked = earlierChoice() === "electron" && existsSync(electron)
  if (!hasWorked) {
    if (!isFetched() && !fetchElectron()) {
      console.error(say("nearerSource"))
      return remember("chromium")
    }
    const complaint = tryElectron(env)
    // Not remembered: once the user has helped, the next start uses Electron.
    if (complaint !== undefined && lacksSandbox(complaint)) return findBrowser() ? undefined : 1
    if (complaint !== undefined) {
      console.error(`${complaint}\n${say("noWindow")}`)
      return remember("chromium")
    }
  }

  const shown = join(tmpdir(), `quorvel-shown-${randomUUID()}`)
  const { child, ended, isAsked } = run(electron, [...sandboxSwitches, ...args], {
    // In a group of its own, it doesn't get the terminal's signals a second time.
    detached: hasGroups,
    env: { ...env, QUORVEL_SHOWN_FILE: shown }
  })
  const isRunning = () => child.exitCode === null && child.signalCode === null
  const limit = performance.now() + WINDOW_LIMIT_MS
  while (isRunning() && !existsSync(shown) && performance.now() < limit) await sleep(100)
  const isShown = existsSync(shown)
  rmSync(shown, { force: true })
  if (isShown && !hasWorked) remember("electron")
  if (!isShown && isRunning()) await endTree(child.pid!)
  const code = await ended
  if (isShown || isAsked()) return code
  console.error(say("noWindow"))
  // An upgrade of the system can have forbidden what was allowed before.
  if (code !== 0 && lacksSandbox("")) return findBrowser() ? undefined : 1
  // Where it has worked before, it gets a second chance.
  return remember(hasWorked ? "" : "chromium")
}

/** The package writes the second file when all others are there. */
const isFetched = () => Boolean(ownFolder) || (existsSync(electron) && existsSync(join(folder, "../path.txt")))

function fetchElectron() {
  console.error(say("fetchingElectron"))
  // npm goes through the proxy of the environment, too.
  const env = { ...process.env, NODE_USE_ENV_PROXY: "1" }
  const script = join(import.meta.dirname, "fetch-electron.ts")
  return spawnSync(process.execPath, [script], { env, stdio: "inherit" }).status === 0
}

/** Gives the last lines of its complaint when it doesn't even tell its version. */
function tryElectron(env: NodeJS.ProcessEnv) {
  console.error(say("tryingElectron"))
  const options = { env, encoding: "utf8", timeout: FIRST_RUN_LIMIT_MS, killSignal: "SIGKILL" } as const
  const { status, stderr, error } = spawnSync(electron, [...sandboxSwitches, "--version"], options)
  if (status === 0) return undefined
  return `${stderr ?? ""}${error?.message ?? ""}`.trim().split("\n").slice(-5).join("\n")
}

/**
 * Electron's sandbox needs namespaces, which Ubuntu forbids to most programs since 24.04, or else a helper that runs as
 * root, which npm can't install. Tells the user how to make it one.
 */
function lacksSandbox(complaint: string) {
  const helper = join(folder, "chrome-sandbox")
  const isForbidden =
    complaint.includes("SUID sandbox") || read("/proc/sys/kernel/apparmor_restrict_unprivileged_userns").trim() === "1"
  const isSetuid = () => (statSync(helper).mode & 0o4000) !== 0
  if (!isForbidden || !existsSync(helper) || isSetuid()) return false
  const quoted = `'${helper.replaceAll("'", `'\\''`)}'`
  console.error(`${say("sandboxForbidden")}\n  sudo chown root:root ${quoted}\n  sudo chmod 4755 ${quoted}`)
  return true
}

function remember(choice: "electron" | "chromium" | "") {
  try {
    writeFileSync(choiceFile, choice)
  } catch (error) {
    console.error(say("choiceNotKept", { reason: String(error) }))
  }
  return undefined
}

function read(file: string) {
  return existsSync(file) ? readFileSync(file, "utf8") : ""
}
