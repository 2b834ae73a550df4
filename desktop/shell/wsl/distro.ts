// Calls WSL, and runs programs in its distributions. Callers must check that a distribution exists, because its name
// becomes part of a command line. No argument contains a double quote, because Windows programs don't agree on how to
// escape it.

import { spawn } from "node:child_process"
import { once } from "node:events"
import { nativeT } from "#desktop/shell/native-text.ts"
import { failureReason, parseInstalledDistros, parseOnlineDistros } from "#desktop/shell/wsl/output.ts"
import {
  type CommandResult,
  runCommand,
  type RunFailure,
  type RunOptions,
  systemProgram
} from "#desktop/shell/wsl/run.ts"

export const distroArguments = (distro: string, ...command: string[]) => [
  "--distribution",
  distro,
  "--exec",
  ...command
]

export const runWsl = (args: string[], options?: RunOptions) => runCommand(systemProgram("wsl.exe"), args, options)

/** Calls WSL for a query. If the program can't be run, this returns a failed result instead of throwing. */
export const queryWsl = (args: string[], options?: RunOptions) =>
  runWsl(args, options).catch((error: RunFailure): CommandResult => {
    if (error.name === "AbortError") throw error
    // Some versions print an error and then wait for a key press, until the time-out.
    const reason = error.output && failureReason(error.output)
    // Old versions of Windows don't have the program. The caller has a message for that.
    return { code: 1, signal: null, stdout: "", stderr: reason || (error.code === "ENOENT" ? "" : error.message) }
  })

/** Returns the installed distributions. If there are none, the command fails, and its output contains no table. */
export const listInstalledDistros = async (options?: RunOptions) =>
  parseInstalledDistros((await runWsl(["--list", "--verbose"], options)).stdout)

/**
 * Returns the distributions that can be installed. The list is loaded from the network, so this may be slow or fail.
 */
export async function listOnlineDistros(options?: RunOptions) {
  const result = await runWsl(["--list", "--online"], options)
  if (result.code !== 0) throw new Error(failureReason(result) || nativeT("desktop.wsl.error.unavailable"))
  return parseOnlineDistros(result.stdout)
}

/** Opens a terminal in which the user can set up the distribution. */
export async function openWslTerminal(distro: string) {
  // cmd.exe would interpret these characters in the name.
  if (/["%&|<>^]/.test(distro)) throw new Error(nativeT("desktop.wsl.error.unknownDistro", { distro }))
  const args = ["/d", "/c", "start", "", systemProgram("wsl.exe"), "--distribution", distro]
  const child = spawn(systemProgram("cmd.exe"), args, { detached: true, stdio: "ignore", windowsHide: true })
  await once(child, "spawn")
  child.unref()
}
