// The environment variables of programs that the server starts.

import { posix, win32 } from "node:path"
import { searchPathOnlyEnvironment } from "#common/node/search-path.ts"

/** Passwords and keys. With them, a command could call the server and grant itself permissions. */
const secretNames = [
  "KESTRUNE_SERVER_PASSWORD",
  "KESTRUNE_AUTH_CONTENT",
  "KESTRUNE_CONFIG_CONTENT",
  "QUORVEL_BROWSER_URL",
  "QUORVEL_BROWSER_TOKEN"
]

/** On Chinese Windows, Python writes GBK to a pipe and fails at characters that GBK lacks. */
const textOnWindows = { PYTHONIOENCODING: "utf-8" }

/** For output that the user or the model reads. By default, git prints Chinese file names as octal escapes. */
export const readableGitEnvironment = { GIT_CONFIG_PARAMETERS: "'core.quotepath=false'" }

/**
 * For git, which starts the user's filters in the working tree. For one such as `python3 -m nbstripout`, Python would
 * first look there for each module, and the agent could have written one. Python has this variable since 3.11.
 */
export const safeModulesEnvironment = { PYTHONSAFEPATH: "1" }

/** Set for commands of the agent. */
const agentVariables = {
  ...readableGitEnvironment,
  // pip would ask its server for a newer version of itself, even in `pip list`.
  PIP_DISABLE_PIP_VERSION_CHECK: "1",
  // Nobody can use an editor there. `git rebase --continue` would wait for it until the time limit.
  GIT_EDITOR: "true",
  // Documents can make TeX print any file. With this, it reads no hidden ones, such as ".env".
  openin_any: "r"
}

/**
 * Whether a variable sets another encoding than UTF-8. In GBK, a backslash can be half of a character, so that a shell
 * would run other commands than the user has seen. "C" is only meant for sorting, numbers and the like.
 */
function isOtherEncoding(name: string, value: string) {
  if (!/^(LANG|LC_\w+)$/.test(name) || /utf-?8/i.test(value)) return false
  return /^(LANG|LC_(ALL|CTYPE))$/.test(name) || !/^(C|POSIX)$/.test(value)
}

/** The environment of every program that the server starts, such as commands, terminals, MCP servers and formatters. */
export function commandEnvironment(environment = process.env, platform = process.platform): NodeJS.ProcessEnv {
  const isWindows = platform === "win32"
  const inherited = Object.fromEntries(
    Object.entries(environment)
      // With CDPATH, `cd` enters other folders than the line names. With the last two, `*` matches hidden files.
      .filter(([name]) => !secretNames.includes(name) && !/^(npm_|(INIT_CWD|CDPATH|BASHOPTS|FIGNORE)$)/i.test(name))
      .filter(([name, value = ""]) => !isOtherEncoding(name, value))
      // Set for the server's own programs. The user's commands may also run programs in the current folder.
      .filter(([, value]) => value !== searchPathOnlyEnvironment.NoDefaultCurrentDirectoryInExePath)
      // Windows names it "Path", which would be ignored if a caller adds "PATH".
      .map(([name, value]) => [isWindows && /^path$/i.test(name) ? "PATH" : name, value])
  )
  const { delimiter } = isWindows ? win32 : posix
  const folders = inherited["PATH"]?.split(delimiter) ?? []
  // Without any folder, programs would be searched in the current one.
  const searchPath = withoutNpmFolders(folders).join(delimiter) || inherited["PATH"]
  return {
    // Apps started from the dock have no locale. Then `wc -m` counts bytes and shells reject Chinese input.
    ...(isWindows ? textOnWindows : { LANG: platform === "darwin" ? "en_US.UTF-8" : "C.UTF-8" }),
    // Where a university inspects traffic with its own certificate, `npx` would download nothing.
    NODE_USE_SYSTEM_CA: "1",
    ...inherited,
    ...(searchPath && { PATH: searchPath })
  }
}

/**
 * If npm has started the server, it has put programs of the package first in PATH: the folders "node_modules/.bin" of the
 * package and of each folder above it, and then one named "node-gyp-bin". The login shell may have put others before them,
 * on macOS those of the system.
 */
function withoutNpmFolders(folders: readonly string[]) {
  const kept: string[] = []
  /** Set within npm's folders: the package's next one is below this. */
  let above: string | undefined
  for (const folder of folders.toReversed()) {
    const [, parent] = /^(.*[\\/])node_modules[\\/]\.bin$/.exec(folder) ?? []
    if (/[\\/]node-gyp-bin$/.test(folder)) above = ""
    else if (parent !== undefined && above !== undefined && parent.startsWith(above)) above = parent
    else {
      kept.unshift(folder)
      above = undefined
    }
  }
  return kept
}

/** The environment of the agent's commands. */
export const agentEnvironment = (): NodeJS.ProcessEnv => ({ ...agentVariables, ...commandEnvironment() })

/** Reads a variable as Windows does: whatever the case of its name. */
export const variableOf = (environment: NodeJS.ProcessEnv, name = "") =>
  environment[name] ?? Object.entries(environment).find(([other]) => other.toLowerCase() === name.toLowerCase())?.[1]
