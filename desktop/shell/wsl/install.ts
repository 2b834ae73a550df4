// Installs WSL, a distribution, or the agent server in a distribution. Each of these takes minutes.

import { quoteForShell } from "#common/text/quote-for-shell.ts"
import { distroArguments, runWsl } from "#desktop/shell/wsl/distro.ts"
import {
  DEFAULT_WSL_INSTALL_TIMEOUT_MS,
  runCommand,
  runInteractiveCommand,
  type RunOptions,
  systemProgram
} from "#desktop/shell/wsl/run.ts"

/** The addresses of the agent server's install script and of its published SHA-256 checksum. */
export interface Installer {
  installScript: string
  installScriptChecksum: string
}

/** This registry key exists while a Windows feature waits for a restart. */
const PENDING_RESTART = "HKLM:\\SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\Component Based Servicing\\RebootPending"

/** Installs WSL. Windows asks the user for permission. The output is "True" if Windows must be restarted. */
export function installWslRuntimeElevated(options?: RunOptions) {
  const script = [
    "$ErrorActionPreference = 'Stop'",
    "$process = Start-Process wsl.exe -Verb RunAs -ArgumentList '--install', '--no-distribution' -Wait -PassThru",
    // 3010 means success after a restart of Windows.
    "if ($process.ExitCode -notin $null, 0, 3010) { exit $process.ExitCode }",
    `Test-Path '${PENDING_RESTART}'`
  ]
  return runPowerShell(script.join("; "), { timeoutMs: DEFAULT_WSL_INSTALL_TIMEOUT_MS, ...options })
}

function runPowerShell(script: string, options?: RunOptions) {
  const utf8Output = "[Console]::OutputEncoding = [Text.Encoding]::UTF8"
  const program = systemProgram("powershell.exe", "WindowsPowerShell/v1.0")
  return runCommand(program, ["-NoProfile", "-NonInteractive", "-Command", `${utf8Output}; ${script}`], options)
}

/** Installs a distribution without launching it. It would otherwise ask for a user name in a hidden console. */
export const installWslDistro = (distro: string, options?: RunOptions) =>
  runWsl(["--install", "--distribution", distro, "--no-launch"], {
    timeoutMs: DEFAULT_WSL_INSTALL_TIMEOUT_MS,
    ...options
  })

/** Downloads the install script, and runs it only if its checksum is the published one. */
export function installWslKestrune(version: string, distro: string, installer: Installer, options?: RunOptions) {
  const { installScript, installScriptChecksum } = installer
  const commands = [
    "file=$(mktemp /tmp/kestrune-install.XXXXXXXXXX) || exit",
    // Redirects must not lead to an unencrypted connection, on which both files could be changed.
    "fetch='curl -fsSL --proto-redir =https'",
    `sum=$($fetch ${quoteForShell(installScriptChecksum)}) && $fetch ${quoteForShell(installScript)} -o $file && ` +
      "echo ${sum%% *}'  '$file | sha256sum -c && " +
      `bash $file --version ${quoteForShell(version)}`,
    "code=$?",
    "rm -f $file",
    "exit $code"
  ]
  return runInteractiveCommand(
    systemProgram("wsl.exe"),
    distroArguments(distro, "bash", "-lc", commands.join("; ")),
    options
  )
}
