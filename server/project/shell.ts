// Which shell runs the agent's commands, and how it is called.

import { accessSync, constants, statSync } from "node:fs"
import { basename, delimiter, isAbsolute, join } from "node:path"
import { Path } from "#server/runtime/global.ts"

/** The name by which a shell is known: "bash" for "/usr/bin/bash". */
const name = (shell: string) =>
  basename(shell)
    .toLowerCase()
    .replace(/\.exe$/, "")

/** Whether it is a PowerShell. */
const ps = (shell: string) => ["pwsh", "powershell"].includes(name(shell))

/** Others have a syntax of their own, which neither the model nor the check of its commands expects. */
const acceptableNames = ["bash", "zsh", "sh", "dash", "ksh", "pwsh", "powershell"]

/** The shell for the agent's commands: the configured one, else the user's, else what the machine has. */
const acceptable = (configured: string | undefined, environment = process.env) => {
  for (const shell of [configured, environment["SHELL"], "bash", "zsh"]) {
    const path = shell && acceptableNames.includes(name(shell)) ? which(shell, environment) : undefined
    if (path !== undefined) return path
  }
  return "/bin/sh"
}

/** The arguments with which a shell runs one command line as it stands, without start files. */
const plainArgs = (shell: string, command: string) =>
  ps(shell) ? ["-NoLogo", "-NoProfile", "-NonInteractive", "-Command", command] : ["-c", command]

export const Shell = { name, ps, acceptable, plainArgs }

/** They hold passwords and keys: a command could show them to the model, or answer its own asks for permission. */
const secretNames = ["KESTRUNE_SERVER_PASSWORD", "KESTRUNE_AUTH_CONTENT", "KESTRUNE_CONFIG_CONTENT"]

/** The environment of every command that the agent starts. */
export const commandEnvironment = (environment = process.env): NodeJS.ProcessEnv => {
  const kept = Object.entries(environment).filter(
    ([name]) => !secretNames.includes(name) && !/^(npm_|INIT_CWD$)/i.test(name)
  )
  // npm puts the programs of the package that it starts before those of the user, and ends them with this folder.
  const folders = environment["PATH"]?.split(delimiter) ?? []
  const own = folders.findLastIndex((folder) => basename(folder) === "node-gyp-bin")
  return { ...Object.fromEntries(kept), ...(own >= 0 && { PATH: folders.slice(own + 1).join(delimiter) }) }
}

/** The path of a program, looked up as a shell does it and then among the server's own. */
export const which = (command: string, environment = process.env) => {
  const folders = [...(environment["PATH"] ?? environment["Path"] ?? "").split(delimiter).filter(isAbsolute), Path.bin]
  return (isAbsolute(command) ? [command] : folders.map((folder) => join(folder, command))).find(isProgram)
}

const isProgram = (path: string) => {
  try {
    accessSync(path, constants.X_OK)
    return statSync(path).isFile()
  } catch {
    return false
  }
}
