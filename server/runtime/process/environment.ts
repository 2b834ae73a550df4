// What the programs that the server starts get of its environment, and where they are found.

import { accessSync, constants, statSync } from "node:fs"
import { basename, delimiter, isAbsolute, join } from "node:path"
import { Path } from "#server/runtime/global.ts"

/** They hold passwords and keys: a command could show them to the model, or answer its own asks for permission. */
const secretNames = [
  "KESTRUNE_SERVER_PASSWORD",
  "KESTRUNE_AUTH_CONTENT",
  "KESTRUNE_CONFIG_CONTENT",
  "QUORVEL_BROWSER_URL",
  "QUORVEL_BROWSER_TOKEN"
]

/** The environment of every program that the server starts: commands, terminals, outside tools, formatters. */
export const commandEnvironment = (environment = process.env): NodeJS.ProcessEnv => {
  const kept = Object.entries(environment).filter(
    ([name]) => !secretNames.includes(name) && !/^(npm_|INIT_CWD$)/i.test(name)
  )
  // npm puts the programs of the package that it starts before those of the user, and ends them with this folder.
  const folders = environment["PATH"]?.split(delimiter) ?? []
  const own = folders.findLastIndex((folder) => basename(folder) === "node-gyp-bin")
  return {
    // Without a locale, as an app from the dock starts, `wc -m` counts bytes and a shell takes no Chinese input.
    LANG: process.platform === "darwin" ? "en_US.UTF-8" : "C.UTF-8",
    ...Object.fromEntries(kept),
    ...(own >= 0 && { PATH: folders.slice(own + 1).join(delimiter) })
  }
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
