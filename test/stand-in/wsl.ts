// A fake WSL, as on a Chinese Windows: its messages were recorded from a real one, and are in UTF-16. Commands in a
// distribution run on this computer, and outlive the program that has started them.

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

/**
 * The answers are in files named after the question. A distribution is a folder, which is also the home of its user.
 */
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

/** The server may listen on all interfaces inside a distribution. Here it must stay on loopback. */
const SERVER = `exec '${process.execPath}' '${sources}' $(echo "$*" | sed s/0.0.0.0/127.0.0.1/)`

/** An install script as a publisher would offer it. It installs this server, or another program. */
export const installScript = (program = SERVER) => `
mkdir -p "$HOME/.local/bin"
cat > "$HOME/.local/bin/kestrune" <<'END'
#!/bin/sh
[ "$1" != --version ] && echo $$ > "$HOME/process"
${program}
END
chmod +x "$HOME/.local/bin/kestrune"
`

/** Puts the fake programs on the PATH until the test ends. */
export function installFakeWsl() {
  const programs = { "wsl.exe": WSL, "powershell.exe": WINDOWS, "cmd.exe": WINDOWS }
  const folder = scratchFolder({ ...programs, calls: "" }, 0o755)
  vi.stubEnv("PATH", `${folder}${delimiter}${process.env["PATH"]}`)

  /** Sets the answer to a question, replacing an earlier one. Without an exit code, the program doesn't end. */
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
    /** The process id of the agent server, as written by the program of `installScript`. */
    process: (distro: string) => {
      const file = join(folder, distro, "process")
      return existsSync(file) ? Number(readFileSync(file, "utf8")) : Number.NaN
    }
  }
}
