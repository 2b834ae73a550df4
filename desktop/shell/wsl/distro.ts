// Asks WSL, and runs programs in its distributions. Their names go into command lines: the caller knows that they exist.
// No argument holds a double quote, as the programs of Windows disagree on how one is escaped.

import { spawn } from "node:child_process"
import { once } from "node:events"
import { nativeT } from "#desktop/shell/native-text.ts"
import { parseInstalledDistros, parseOnlineDistros } from "#desktop/shell/wsl/lists.ts"
import { failureReason } from "#desktop/shell/wsl/output.ts"
import {
  type CommandResult,
  runCommand,
  type RunFailure,
  type RunOptions,
  systemProgram
} from "#desktop/shell/wsl/run.ts"

export const inDistro = (distro: string, ...command: string[]) => ["--distribution", distro, "--exec", ...command]

export const runWsl = (args: string[], options?: RunOptions) => runCommand(systemProgram("wsl.exe"), args, options)

/** For questions about what there is: a program that could not be run answers like one that has failed. */
export const askWsl = (args: string[], options?: RunOptions) =>
  runWsl(args, options).catch((error: RunFailure): CommandResult => {
    if (error.name === "AbortError") throw error
    // Some say what is wrong, and then wait for a key that nobody can press.
    const said = error.output && failureReason(error.output)
    // An old Windows has no such program; the caller has words for that.
    return { code: 1, signal: null, stdout: "", stderr: said || (error.code === "ENOENT" ? "" : error.message) }
  })

/** That nothing is installed is told by a failure, whose words hold no table. */
export const listInstalled = async (options?: RunOptions) =>
  parseInstalledDistros((await runWsl(["--list", "--verbose"], options)).stdout)

/** Those that can be installed. The list lies on the network, where it may be slow or out of reach. */
export async function listOnline(options?: RunOptions) {
  const result = await runWsl(["--list", "--online"], options)
  if (result.code !== 0) throw new Error(failureReason(result) || nativeT("desktop.wsl.error.unavailable"))
  return parseOnlineDistros(result.stdout)
}

/** Opens a console, where the user can set the distribution up. */
export async function openWslTerminal(distro: string) {
  // Here a name could hold a command of its own.
  if (/["%&|<>^]/.test(distro)) throw new Error(nativeT("desktop.wsl.error.unknownDistro", { distro }))
  const args = ["/d", "/c", "start", "", systemProgram("wsl.exe"), "--distribution", distro]
  const child = spawn(systemProgram("cmd.exe"), args, { detached: true, stdio: "ignore", windowsHide: true })
  await once(child, "spawn")
  child.unref()
}

/** For a Linux shell. */
export const quote = (text: string) => `'${text.replaceAll("'", String.raw`'\''`)}'`
