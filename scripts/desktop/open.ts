// Opens the app on Electron if that works, and otherwise on desktop/host with an installed browser.

import type { StdioOptions } from "node:child_process"
import { join } from "node:path"
import { findBrowser, hasDisplay, utf8Locale } from "#desktop/host/machine.ts"
import { withDefaultBackend } from "#desktop/shell/window/display-backend.ts"
import { earlierChoice, openOnElectron } from "#scripts/desktop/electron.ts"
import { runApp } from "#scripts/desktop/run-app.ts"
import { displayBackend, userDataFolder } from "#scripts/desktop/user-data.ts"
import type { run } from "#scripts/run.ts"
import { installMissing } from "#scripts/system-packages.ts"
import { hasGroups } from "#server/runtime/process/tree.ts"
import { say, startCommand } from "../texts.mjs"

const root = join(import.meta.dirname, "../..")
// The terminals of some editors set this variable, which would make Electron run as plain Node.
const { ELECTRON_RUN_AS_NODE: _, ...env } = process.env

// As a command: `node open.ts <folder> [switches]`.
if (import.meta.main) process.exitCode = await openDesktop(process.argv.slice(3), { folder: process.argv[2] })

/** Without a display, a window makes sense only if another program controls it. */
export const wantsWindow = (args: string[]) =>
  hasDisplay() || env["DESKTOP_HOST_HEADLESS"] === "1" || args.some((arg) => arg.startsWith("--remote-debugging-port"))

interface OpenOptions {
  folder?: string | undefined
  /** Lets the user continue in any browser if the installed one opens no window. */
  servePages?: () => ReturnType<typeof run>
}

/** Runs the app in this folder, and returns its exit code. */
export async function openDesktop(args: string[], { folder = root, servePages }: OpenOptions = {}): Promise<number> {
  const appEnv = { ...env, ...utf8Locale() }
  const appArgs = [folder, ...withDefaultBackend(args, displayBackend(userDataFolder(args)))]
  if (wantsElectron()) {
    const code = await openOnElectron(appArgs, appEnv)
    if (code !== undefined) return code
    if (env["DESKTOP_HOST"] === "electron") return 1
    if (findBrowser()) console.error(say("usingBrowser", { command: startCommand("electron") }))
  }
  if (!(await installMissing("browser"))) return 1
  if (!hasDisplay()) console.error(say("unseenWindow"))
  const host = join(root, "desktop", "host", "main.mjs")
  // No messages are sent over the channel. Its end tells the app that this process was killed.
  const stdio: StdioOptions = ["inherit", "inherit", "inherit", "ipc"]
  const app = runApp(process.execPath, ["--disable-warning=ExperimentalWarning", host, ...appArgs], {
    // Closing a terminal signals its programs twice, and the second signal would end the app while it saves.
    detached: hasGroups && process.stdin.isTTY,
    env: appEnv,
    stdio
  })
  if (!servePages || !hasDisplay() || (await app.waitForWindow())) return app.ended
  // The user has quit before the window was ready.
  if (app.isEndRequested() || app.child.exitCode === 0) return app.ended
  const server = servePages()
  // The app keeps running, because on a slow computer its window may still open. Closing that ends the program as usual.
  void app.ended.then(() => app.hasShownWindow() && server.end())
  return server.ended
}

function wantsElectron() {
  const wanted = env["DESKTOP_HOST"]
  if (wanted === "chromium" || !hasDisplay()) return false
  return wanted === "electron" || earlierChoice() !== "chromium" || !findBrowser()
}
