// Chooses the shell for the commands of the user and of the agent, and builds its arguments.

import { readFileSync, realpathSync } from "node:fs"
import type { ShellItem } from "#common/records/shell.ts"
import { gitBashPaths, isLinuxLauncher } from "#server/project/shell/git-bash.ts"
import { windowsPath } from "#server/runtime/file/path.ts"
import { which } from "#server/runtime/process/which.ts"

type ShellKind = "posix" | "powershell" | "cmd" | "other"

interface KnownShell {
  readonly kind: ShellKind
  /** Commands that load the user's start files, which a non-interactive shell skips. */
  readonly startScript?: readonly string[]
}

const sourceCommand = (file: string) => `[ -f ${file} ] && source ${file} >/dev/null 2>&1 || true`

const shells = new Map<string, KnownShell>([
  ["bash", { kind: "posix", startScript: ["shopt -s expand_aliases", sourceCommand("~/.bashrc")] }],
  ["zsh", { kind: "posix", startScript: [sourceCommand("~/.zshenv"), sourceCommand('"${ZDOTDIR:-$HOME}/.zshrc"')] }],
  ["sh", { kind: "posix" }],
  ["dash", { kind: "posix" }],
  ["ksh", { kind: "posix" }],
  ["pwsh", { kind: "powershell" }],
  ["powershell", { kind: "powershell" }],
  ["cmd", { kind: "cmd" }],
  ["fish", { kind: "other" }],
  ["nu", { kind: "other" }]
])

/** Returns the plain name of a shell, such as "bash" for "/usr/bin/bash". */
const name = (shell: string) =>
  shell
    .replace(/^.*[/\\]/s, "")
    .toLowerCase()
    .replace(/\.exe$/, "")

const toKind = (shell: string): ShellKind => shells.get(name(shell))?.kind ?? "other"
const posix = (shell: string) => toKind(shell) === "posix"
const ps = (shell: string) => toKind(shell) === "powershell"

/** Whether the agent can use a shell. The syntax of others is unknown to the model and to the analysis of commands. */
const isAcceptable = (shell: string) => toKind(shell) !== "other"

interface Machine {
  readonly platform: NodeJS.Platform
  readonly find: typeof which
}
const thisMachine: Machine = { platform: process.platform, find: which }

const gitbash = (environment = process.env, find = which) =>
  gitBashPaths(environment, find("git", environment)).find((path) => find(path, environment))

/** Returns the path of a shell. On Windows, "bash" and "/usr/bin/bash" stand for Git's bash. */
function full(shell: string, environment = process.env, { platform, find } = thisMachine) {
  if (platform !== "win32") return shell
  const path = windowsPath(shell, platform)
  const isBare = !/[/\\]/.test(path)
  if (name(path) === "bash" && (isBare || path.startsWith("/"))) {
    const gitBashPath = gitbash(environment, find)
    if (gitBashPath !== undefined) return gitBashPath
  }
  return (isBare ? find(path, environment) : undefined) ?? path
}

/** Whether there is such a program. Without the configured one, another is used. */
const exists = (shell: string) => which(full(shell)) !== undefined

/** Returns the configured shell, or else the user's, or else an installed one. */
const createChooser =
  (fits: (shell: string) => boolean, windowsShells: readonly string[]) =>
  (configured: string | undefined, environment = process.env, machine = thisMachine) => {
    const isWindows = machine.platform === "win32"
    for (const shell of [configured, environment["SHELL"], ...(isWindows ? windowsShells : ["bash", "zsh"])]) {
      const path = shell && fits(shell) ? machine.find(full(shell, environment, machine), environment) : undefined
      if (path !== undefined && !isLinuxLauncher(path)) return path
    }
    return isWindows ? "cmd.exe" : "/bin/sh"
  }

/**
 * The shell for terminals and for the user's own commands. Service accounts may have "nologin" or "false", which run
 * nothing.
 */
const preferred = createChooser((shell) => !["nologin", "false"].includes(name(shell)), ["pwsh", "powershell"])

/**
 * The shell for the agent's commands. Models know bash best, and unlike PowerShell it doesn't change the encoding of
 * files.
 */
const acceptable = createChooser(isAcceptable, ["bash", "pwsh", "powershell"])

/** Without this, Windows runs no scripts unless the user has allowed them, and npm and npx are scripts. */
const runScripts = ["-ExecutionPolicy", "Bypass"]

/** Returns the arguments that run a command as in the user's terminal, with the user's aliases and search path. */
function args(shell: string, command: string, directory: string) {
  const { kind, startScript } = shells.get(name(shell)) ?? {}
  if (kind === "cmd") return ["/c", command]
  if (kind === "powershell") return ["-NoProfile", ...runScripts, "-Command", command]
  if (startScript === undefined) return ["-c", command]
  // Start files may change the folder, so it is set again. The command is passed as an argument, since as part of the
  // script it would be expanded twice.
  return ["-l", "-c", [...startScript, 'cd -- "$1" || exit', 'eval "$2"'].join("\n"), "kestrune", directory, command]
}

/**
 * Returns the arguments that run a command without the user's start files. These could change the search path and what
 * `*` matches, after the command was judged.
 */
function plainArgs(shell: string, command: string) {
  if (name(shell) === "zsh") return ["-f", "-c", command]
  if (ps(shell)) return ["-NoLogo", "-NoProfile", "-NonInteractive", ...runScripts, "-Command", command]
  return [toKind(shell) === "cmd" ? "/c" : "-c", command]
}

/** Lists the installed shells. "/bin/bash" and "/usr/bin/bash" are often the same file, which is listed once. */
function list(environment = process.env, register = "/etc/shells"): readonly ShellItem[] {
  const found = new Map<string, ShellItem>()
  for (const shell of [...shells.keys(), preferred(undefined, environment), ...readRegisteredShells(register)]) {
    const path = which(full(shell, environment), environment)
    if (path === undefined || isLinuxLauncher(path)) continue
    const key = `${name(path)} ${fileOf(path)}`
    if (!found.has(key)) found.set(key, { path, name: name(path), acceptable: isAcceptable(path) })
  }
  return [...found.values()]
}

function fileOf(path: string) {
  try {
    return realpathSync(path)
  } catch {
    // The path of programs from the Windows store can't be resolved.
    return path
  }
}

function readRegisteredShells(register: string) {
  try {
    return readFileSync(register, "utf8").match(/^\/\S+/gm) ?? []
  } catch {
    // Not every system has this file.
    return []
  }
}

export const Shell = { name, toKind, posix, ps, gitbash, full, exists, preferred, acceptable, args, plainArgs, list }
