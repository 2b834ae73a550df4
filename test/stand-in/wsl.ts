// Plays WSL as it is on a Chinese Windows: what it says of itself is recorded, in UTF-16. A command in a distribution is
// run on this computer, and outlives the program that has started it.

import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs"
import { delimiter, dirname, join } from "node:path"
import { vi } from "vitest"
import { scratchFolder } from "#test/scratch.ts"
import { sources } from "#test/server.ts"

const VERSION = `WSL 版本： 2.4.13.0
内核版本： 5.15.167.4-1
Windows 版本： 10.0.26100.3476`

const INSTALLED = `  NAME              STATE           VERSION
* Ubuntu-24.04      Stopped         2
  Debian            Running         2`

const ONLINE = `以下是可安装的有效分发的列表。
使用“wsl.exe --install <Distro>”安装。

NAME                            FRIENDLY NAME
Ubuntu                          Ubuntu
Ubuntu-24.04                    Ubuntu 24.04 LTS
Debian                          Debian GNU/Linux`

const MISSING = `不存在具有所提供名称的分发。
错误代码: Wsl/Service/WSL_E_DISTRO_NOT_FOUND`

/** Its own answers lie in files that are named after the question; a distribution is a folder, its user's home. */
const WSL = String.raw`#!/bin/sh
here=$(dirname "$0")
printf '%s\n' "$*" >> "$here/calls"
answer() { cat "$here/answers/$1"; . "$here/answers/$1.end"; }
[ "$1" = --distribution ] || answer "$*"
[ -d "$here/$2" ] || answer missing
export HOME="$here/$2" PATH="/mnt/c/Windows:$PATH"
unset XDG_DATA_HOME XDG_CONFIG_HOME XDG_CACHE_HOME XDG_STATE_HOME
shift 3
"$@"
`

const WINDOWS = String.raw`#!/bin/sh
here=$(dirname "$0")
printf '%s\n' "$(basename "$0") $*" >> "$here/calls"
cat "$here/answers/$(basename "$0")"
. "$here/answers/$(basename "$0").end"
`

/** A distribution's own network is none of this computer's, where a test must not be heard by others. */
const SERVER = `exec '${process.execPath}' '${sources}' $(echo "$*" | sed s/0.0.0.0/127.0.0.1/)`

/** An install script, as the project would publish one. It installs this very server, or another program. */
export const installScript = (program = SERVER) => `
mkdir -p "$HOME/.local/bin"
cat > "$HOME/.local/bin/kestrune" <<'END'
#!/bin/sh
[ "$1" != --version ] && echo $$ > "$HOME/process"
${program}
END
chmod +x "$HOME/.local/bin/kestrune"
`

/** Stands on the PATH for as long as the test lasts. */
export function playWsl() {
  const programs = { "wsl.exe": WSL, "powershell.exe": WINDOWS, "cmd.exe": WINDOWS }
  const folder = scratchFolder({ ...programs, calls: "" }, 0o755)
  vi.stubEnv("PATH", `${folder}${delimiter}${process.env["PATH"]}`)

  /** Later answers take the place of earlier ones. Without a code, the program does not end. */
  function answer(question: string, text: string, code: number | null = 0) {
    const file = join(folder, "answers", question)
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, text && `${text}\n`.replaceAll("\n", "\r\n"), question.endsWith(".exe") ? "utf8" : "utf16le")
    writeFileSync(`${file}.end`, code === null ? "exec sleep 600" : `exit ${code}`)
  }
  answer("--version", VERSION)
  answer("--list --verbose", INSTALLED)
  answer("--list --online", ONLINE)
  answer("missing", MISSING, 255)
  answer("powershell.exe", "")
  answer("cmd.exe", "")

  return {
    answer,
    calls: () => readFileSync(join(folder, "calls"), "utf8").trim().split("\n"),
    install: (distro: string) => mkdirSync(join(folder, distro)),
    /** The process that runs the agent server, as the program of `installScript` tells it. */
    process: (distro: string) => {
      const file = join(folder, distro, "process")
      return existsSync(file) ? Number(readFileSync(file, "utf8")) : Number.NaN
    }
  }
}
