// Opens the app on Electron, after checking whether it can be downloaded and works on this computer.

import { spawnSync } from "node:child_process"
import { existsSync, readFileSync, statSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { quoteForShell } from "#common/text/quote-for-shell.ts"
import { findBrowser, sandboxSwitches } from "#desktop/host/machine.ts"
import { runApp } from "#scripts/desktop/run-app.ts"
import { endTree, hasGroups } from "#server/runtime/process/tree.ts"
import { say, startCommand } from "../texts.mjs"

/** The `electron` package uses the same variable. */
const ownFolder = process.env["ELECTRON_OVERRIDE_DIST_PATH"]
const folder = ownFolder || join(import.meta.dirname, "../../node_modules/electron/dist")
const names: Partial<Record<NodeJS.Platform, string>> = {
  darwin: "Electron.app/Contents/MacOS/Electron",
  win32: "electron.exe"
}
const electronProgram = join(folder, names[process.platform] ?? "electron")
// Kept until the next `npm ci`. Electron and the browser have separate cookies and page storage, so the choice must not
// change from start to start.
const choiceFile = join(folder, "../chosen.txt")

/** During the first run, a virus scanner may read the 200 MB of Electron. Later, a busy computer can be as slow. */
const SLOW_START_LIMIT_MS = 180_000

/** Which of the two has shown the window at earlier starts. */
export const earlierChoice = () => read(choiceFile)

/** Returns the app's exit code, or undefined if Electron can't show a window, after printing the reason. */
export async function openOnElectron(args: string[], env: NodeJS.ProcessEnv): Promise<number | undefined> {
  const hasWorked = earlierChoice() === "electron" && existsSync(electronProgram)
  if (!hasWorked) {
    if (!isFetched() && !fetchElectron()) {
      console.error(say("nearerSource"))
      return rememberChoice("chromium")
    }
    const errorText = tryElectron(env)
    // Not remembered, so that the next start tries Electron again once the user has run the commands.
    if (errorText !== undefined && lacksSandbox(errorText)) return findBrowser() ? undefined : 1
    if (errorText !== undefined) {
      console.error(`${errorText}\n${say("noWindow")}`)
      return rememberChoice("chromium")
    }
  }

  const app = runApp(electronProgram, [...sandboxSwitches, ...args], {
    // In its own process group, the app doesn't get the terminal's signals a second time.
    detached: hasGroups,
    // On Windows, which has no signals, the app quits when the channel closes.
    stdio: hasGroups ? "inherit" : ["inherit", "inherit", "inherit", "ipc"],
    env
  })
  const isShown = await app.waitForWindow(hasWorked ? SLOW_START_LIMIT_MS : undefined)
  if (isShown && !hasWorked) rememberChoice("electron")
  if (!isShown && app.isRunning()) await endTree(app.child.pid!)
  const code = await app.ended
  if (isShown || app.isEndRequested()) return code
  console.error(say("noWindow"))
  // A system upgrade may have forbidden the sandbox.
  if (code !== 0 && lacksSandbox("")) return findBrowser() ? undefined : 1
  // If Electron has worked before, the next start tries it again.
  return rememberChoice(hasWorked ? "" : "chromium")
}

/** The package writes path.txt after all other files. */
const isFetched = () => Boolean(ownFolder) || (existsSync(electronProgram) && existsSync(join(folder, "../path.txt")))

function fetchElectron() {
  console.error(say("fetchingElectron", { command: startCommand("chromium") }))
  // As npm does, uses the proxy of the environment, and trusts the system's certificates.
  const env = { NODE_USE_SYSTEM_CA: "1", ...process.env, NODE_USE_ENV_PROXY: "1" }
  const script = join(import.meta.dirname, "fetch-electron.ts")
  const { status } = spawnSync(process.execPath, [script], { env, stdio: "inherit" })
  if (status === 0 && process.platform === "darwin") signElectron()
  return status === 0
}

/**
 * macOS shows notifications only of signed apps, and the download isn't signed as one. It is signed before its first
 * run, as macOS may ask for the keychain again after a new signature. If that fails, everything else works.
 */
function signElectron() {
  // Without Apple's developer tools, `codesign` could open their installer.
  const hasTools = spawnSync("xcode-select", ["-p"]).status === 0
  if (hasTools) spawnSync("codesign", ["--force", "--deep", "--sign", "-", join(folder, "Electron.app")])
}

/** Runs `electron --version`. Returns the last lines of its error output if that fails. */
function tryElectron(env: NodeJS.ProcessEnv) {
  console.error(say("tryingElectron"))
  const options = { env, encoding: "utf8", timeout: SLOW_START_LIMIT_MS, killSignal: "SIGKILL" } as const
  const { status, stderr, error } = spawnSync(electronProgram, [...sandboxSwitches, "--version"], options)
  if (status === 0) return undefined
  return `${stderr ?? ""}${error?.message ?? ""}`.trim().split("\n").slice(-5).join("\n")
}

/**
 * Electron's sandbox needs either user namespaces, which Ubuntu forbids to most programs since 24.04, or a helper with
 * the setuid bit, which npm can't set. Prints the commands that set it.
 */
function lacksSandbox(errorText: string) {
  const helper = join(folder, "chrome-sandbox")
  const isForbidden =
    errorText.includes("SUID sandbox") || read("/proc/sys/kernel/apparmor_restrict_unprivileged_userns").trim() === "1"
  const isSetuid = () => (statSync(helper).mode & 0o4000) !== 0
  if (!isForbidden || !existsSync(helper) || isSetuid()) return false
  const quoted = quoteForShell(helper)
  console.error(`${say("sandboxForbidden")}\n  sudo chown root:root ${quoted}\n  sudo chmod 4755 ${quoted}`)
  return true
}

function rememberChoice(choice: "electron" | "chromium" | "") {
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
