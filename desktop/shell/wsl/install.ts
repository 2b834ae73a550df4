// Installs WSL, a distribution, and the agent server in one. These take minutes.

import { inDistro, quote, runWsl } from "#desktop/shell/wsl/distro.ts"
import {
  DEFAULT_WSL_INSTALL_TIMEOUT_MS,
  runCommand,
  runInteractiveCommand,
  type RunOptions,
  systemProgram
} from "#desktop/shell/wsl/run.ts"

/** The addresses of the script that installs the agent server, and of its published SHA-256. */
export interface Installer {
  installScript: string
  installScriptChecksum: string
}

/** Exists while a part of Windows that has been switched on waits for a restart. */
const PENDING_RESTART = "HKLM:\\SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\Component Based Servicing\\RebootPending"

/** The user is asked for her consent by Windows. The output is "True" when Windows must restart. */
export function installWslRuntimeElevated(options?: RunOptions) {
  const script = [
    "$ErrorActionPreference = 'Stop'",
    "$process = Start-Process wsl.exe -Verb RunAs -ArgumentList '--install', '--no-distribution' -Wait -PassThru",
    // The last one stands for success, once Windows has restarted.
    "if ($process.ExitCode -notin $null, 0, 3010) { exit $process.ExitCode }",
    `Test-Path '${PENDING_RESTART}'`
  ]
  return runPowerShell(script.join("; "), { timeoutMs: DEFAULT_WSL_INSTALL_TIMEOUT_MS, ...options })
}

function runPowerShell(script: string, options?: RunOptions) {
  const readable = "[Console]::OutputEncoding = [Text.Encoding]::UTF8"
  const program = systemProgram("powershell.exe", "WindowsPowerShell/v1.0")
  return runCommand(program, ["-NoProfile", "-NonInteractive", "-Command", `${readable}; ${script}`], options)
}

/** Launched, it would ask for a new user's name where nobody sees it. */
export const installWslDistro = (distro: string, options?: RunOptions) =>
  runWsl(["--install", "--distribution", distro, "--no-launch"], {
    timeoutMs: DEFAULT_WSL_INSTALL_TIMEOUT_MS,
    ...options
  })

/** Downloads the install script, and runs it only when it is the published one. */
export function installWslKestrune(version: string, distro: string, installer: Installer, options?: RunOptions) {
  const { installScript, installScriptChecksum } = installer
  const line = [
    "file=$(mktemp /tmp/kestrune-install.XXXXXXXXXX) || exit",
    // No redirect may lead to a connection on which both could be changed.
    "fetch='curl -fsSL --proto-redir =https'",
    `sum=$($fetch ${quote(installScriptChecksum)}) && $fetch ${quote(installScript)} -o $file && ` +
      "echo ${sum%% *}'  '$file | sha256sum -c && " +
      `bash $file --version ${quote(version)}`,
    "code=$?",
    "rm -f $file",
    "exit $code"
  ]
  return runInteractiveCommand(systemProgram("wsl.exe"), inDistro(distro, "bash", "-lc", line.join("; ")), options)
}
