// Which shell runs the commands of the user and of the agent, and its arguments.

import { readFileSync, realpathSync } from "node:fs"
import type { ShellItem } from "#common/shell.ts"
import { gitBashPlaces, isLinuxLauncher } from "#server/project/shell/git-bash.ts"
import { windowsPath } from "#server/runtime/file/path.ts"
import { which } from "#server/runtime/process/which.ts"

type ShellKind = "posix" | "powershell" | "cmd" | "other"

interface KnownShell {
  readonly kind: ShellKind
  /** Reads the user's start files, which a shell that is not interactive would leave out. */
  readonly startScript?: readonly string[]
}

const source = (file: string) => `[ -f ${file} ] && source ${file} >/dev/null 2>&1 || true`

const shells = new Map<string, KnownShell>([
  ["bash", { kind: "posix", startScript: ["shopt -s expand_aliases", source("~/.bashrc")] }],
  ["zsh", { kind: "posix", startScript: [source("~/.zshenv"), source('"${ZDOTDIR:-$HOME}/.zshrc"')] }],
  ["sh", { kind: "posix" }],
  ["dash", { kind: "posix" }],
  ["ksh", { kind: "posix" }],
  ["pwsh", { kind: "powershell" }],
  ["powershell", { kind: "powershell" }],
  ["cmd", { kind: "cmd" }],
  ["fish", { kind: "other" }],
  ["nu", { kind: "other" }]
])

/** The name by which a shell is known: "bash" for "/usr/bin/bash". */
const name = (shell: string) =>
  shell
    .replace(/^.*[/\\]/s, "")
    .toLowerCase()
    .replace(/\.exe$/, "")

const toKind = (shell: string): ShellKind => shells.get(name(shell))?.kind ?? "other"
const posix = (shell: string) => toKind(shell) === "posix"
const ps = (shell: string) => toKind(shell) === "powershell"

/** Others have a syntax of their own, which neither the model nor the check of its commands expects. */
const isAcceptable = (shell: string) => toKind(shell) !== "other"

interface Machine {
  readonly platform: NodeJS.Platform
  readonly find: typeof which
}
const thisMachine: Machine = { platform: process.platform, find: which }

const gitbash = (environment = process.env, find = which) =>
  gitBashPlaces(environment, find("git", environment)).find((path) => find(path, environment))

/** The shell as a path that can be started. On Windows, "bash" and "/usr/bin/bash" mean that of Git. */
function full(shell: string, environment = process.env, { platform, find } = thisMachine) {
  if (platform !== "win32") return shell
  const path = windowsPath(shell, platform)
  const isBare = !/[/\\]/.test(path)
  if (name(path) === "bash" && (isBare || path.startsWith("/"))) {
    const own = gitbash(environment, find)
    if (own !== undefined) return own
  }
  return (isBare ? find(path, environment) : undefined) ?? path
}

/** The configured shell, else the user's, else what the machine has. */
const choose =
  (fits: (shell: string) => boolean, onWindows: readonly string[]) =>
  (configured: string | undefined, environment = process.env, machine = thisMachine) => {
    const isWindows = machine.platform === "win32"
    for (const shell of [configured, environment["SHELL"], ...(isWindows ? onWindows : ["bash", "zsh"])]) {
      const path = shell && fits(shell) ? machine.find(full(shell, environment, machine), environment) : undefined
      if (path !== undefined && !isLinuxLauncher(path)) return path
    }
    return isWindows ? "cmd.exe" : "/bin/sh"
  }

/** The shell for terminals and for the user's own commands. Service accounts have one that only turns people away. */
const preferred = choose((shell) => !["nologin", "false"].includes(name(shell)), ["pwsh", "powershell"])

/** The shell for the agent's commands. Models know bash best, and it writes no file in an encoding of its own. */
const acceptable = choose(isAcceptable, ["bash", "pwsh", "powershell"])

/** The arguments with which a shell runs one command line as in the user's terminal, with her aliases and search path. */
function args(shell: string, command: string, directory: string) {
  const { kind, startScript } = shells.get(name(shell)) ?? {}
  if (kind === "cmd") return ["/c", command]
  if (kind === "powershell") return ["-NoProfile", "-Command", command]
  if (startScript === undefined) return ["-c", command]
  // Start files may change the folder. Written into the script, the command would be expanded twice.
  return ["-l", "-c", [...startScript, 'cd -- "$1" || exit', 'eval "$2"'].join("\n"), "kestrune", directory, command]
}

/** The arguments with which a shell runs one command line as it stands, without start files. */
function plainArgs(shell: string, command: string) {
  if (ps(shell)) return ["-NoLogo", "-NoProfile", "-NonInteractive", "-Command", command]
  return [toKind(shell) === "cmd" ? "/c" : "-c", command]
}

/** The shells of this machine. "/bin/bash" and "/usr/bin/bash" are often one file, which is listed once. */
function list(environment = process.env, register = "/etc/shells"): readonly ShellItem[] {
  const found = new Map<string, ShellItem>()
  for (const shell of [...shells.keys(), preferred(undefined, environment), ...registered(register)]) {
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
    // Programs from the Windows store can only be started.
    return path
  }
}

function registered(register: string) {
  try {
    return readFileSync(register, "utf8").match(/^\/\S+/gm) ?? []
  } catch {
    // Not every system keeps such a list.
    return []
  }
}

export const Shell = { name, toKind, posix, ps, gitbash, full, preferred, acceptable, args, plainArgs, list }
