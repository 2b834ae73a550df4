// What the programs that the server starts get of its environment.

import { posix, win32 } from "node:path"
import { onlySearchPath } from "#common/search-path.ts"

/** They hold passwords and keys: a command could show them to the model, or answer its own asks for permission. */
const secretNames = [
  "KESTRUNE_SERVER_PASSWORD",
  "KESTRUNE_AUTH_CONTENT",
  "KESTRUNE_CONFIG_CONTENT",
  "QUORVEL_BROWSER_URL",
  "QUORVEL_BROWSER_TOKEN"
]

/** Into a pipe, Python there writes GBK, and fails at the first character that this lacks. */
const textOnWindows = { PYTHONIOENCODING: "utf-8" }

/** For whatever a person or the model reads: by itself, git writes Chinese file names as octal numbers. */
export const readableGit = { GIT_CONFIG_PARAMETERS: "'core.quotepath=false'" }

/** The environment of every program that the server starts: commands, terminals, outside tools, formatters. */
export function commandEnvironment(environment = process.env, platform = process.platform): NodeJS.ProcessEnv {
  const isWindows = platform === "win32"
  const kept = Object.fromEntries(
    Object.entries(environment)
      .filter(([name]) => !secretNames.includes(name) && !/^(npm_|INIT_CWD$)/i.test(name))
      // The user's own commands may be files of her folder.
      .filter(([, value]) => value !== onlySearchPath.NoDefaultCurrentDirectoryInExePath)
      // Windows calls it "Path". Beside a "PATH" that somebody adds, it would count for nothing.
      .map(([name, value]) => [isWindows && /^path$/i.test(name) ? "PATH" : name, value])
  )
  // npm puts the programs of the package that it starts before those of the user, and ends them with this folder.
  const { basename, delimiter } = isWindows ? win32 : posix
  const folders = kept["PATH"]?.split(delimiter) ?? []
  const own = folders.findLastIndex((folder: string) => basename(folder) === "node-gyp-bin")
  return {
    // Without a locale, as an app from the dock starts, `wc -m` counts bytes and a shell takes no Chinese input.
    ...(isWindows ? textOnWindows : { LANG: platform === "darwin" ? "en_US.UTF-8" : "C.UTF-8" }),
    ...kept,
    ...(own >= 0 && { PATH: folders.slice(own + 1).join(delimiter) })
  }
}
