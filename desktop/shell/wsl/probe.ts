// Checks what WSL, a distribution and the agent server in it are able to do.

import type { DistroProbe, KestruneCheck, WslRuntime } from "#common/bridge/wsl.ts"
import { nativeT } from "#desktop/shell/native-text.ts"
import { distroArguments, queryWsl, runWsl } from "#desktop/shell/wsl/distro.ts"
import { failureReason, summarize } from "#desktop/shell/wsl/output.ts"
import type { RunOptions } from "#desktop/shell/wsl/run.ts"

/** Shorter than usual, because this command doesn't start the virtual machine. */
const RUNTIME_TIMEOUT_MS = 20_000

export async function probeWslRuntime(options?: RunOptions): Promise<WslRuntime> {
  const result = await queryWsl(["--version"], { timeoutMs: RUNTIME_TIMEOUT_MS, ...options })
  if (result.code === 0) return { available: true, version: result.stdout.trim().split(/\r?\n/)[0] ?? "", error: null }
  return { available: false, version: null, error: failureReason(result) || nativeT("desktop.wsl.error.unavailable") }
}

export async function probeWslDistro(name: string, options?: RunOptions): Promise<DistroProbe> {
  const trial = await queryWsl(distroArguments(name, "/bin/true"), options)
  if (trial.code !== 0) {
    const error = failureReason(trial) || nativeT("desktop.wsl.error.executeDistro")
    return { name, canExecute: false, hasBash: false, hasCurl: false, error }
  }
  const has = async (program: string) => {
    const question = `command -v ${program} >/dev/null && printf yes || printf no`
    const { code, stdout } = await runWsl(distroArguments(name, "/bin/sh", "-c", question), options)
    return code === 0 && summarize(stdout) === "yes"
  }
  const [hasBash, hasCurl] = await Promise.all([has("bash"), has("curl")])
  return { name, canExecute: true, hasBash, hasCurl, error: null }
}

/** Returns whether the agent server can be installed in the distribution. */
export const isReady = (probe: DistroProbe | undefined) => Boolean(probe?.canExecute && probe.hasBash && probe.hasCurl)

/** Returns the path of the agent server's program. Skips programs of Windows, which a distribution can also see. */
export async function findKestrune(distro: string, options?: RunOptions) {
  const find = "PATH=$HOME/.kestrune/bin:$HOME/.local/bin:$PATH; type -aP kestrune"
  const result = await runWsl(distroArguments(distro, "bash", "-lc", find), options)
  // The shell exits with 1 if it finds no program. Other codes come from WSL itself.
  if (result.code !== 0 && result.code !== 1)
    throw new Error(failureReason(result) || nativeT("desktop.wsl.error.executeDistro"))
  // Skips a greeting that the login shell may print.
  return result.stdout.split(/\r?\n/).find((line) => line.startsWith("/") && !line.startsWith("/mnt/"))
}

export async function checkKestrune(distro: string, expected: string, options?: RunOptions): Promise<KestruneCheck> {
  const unknown = { distro, resolvedPath: null, version: null, expectedVersion: expected, matchesDesktop: null }
  const path = await findKestrune(distro, options)
  if (!path) return { ...unknown, error: nativeT("desktop.wsl.error.kestruneMissing") }

  const { code, stdout } = await runWsl(distroArguments(distro, path, "--version"), options)
  const version = code === 0 ? /\d+\.\d+\.\d+\S*/.exec(stdout)?.[0] : undefined
  if (!version) return { ...unknown, resolvedPath: path, error: nativeT("desktop.wsl.error.kestruneCannotRun") }
  return { ...unknown, resolvedPath: path, version, matchesDesktop: version === expected, error: null }
}
