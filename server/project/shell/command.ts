// How a shell is called with one command line.

import { ChildProcess } from "effect/process"
import { onlySearchPath } from "#common/search-path.ts"
import { Shell } from "#server/project/shell/shell.ts"

interface Place {
  readonly cwd: string
  readonly env: NodeJS.ProcessEnv
  /** Reads the start files of the user's shell, so that her aliases and programs are there. */
  readonly asUser?: boolean
}

/** The child process that runs the line. It gets no input. */
export function shellCommand(shell: string, line: string, place: Place, platform = process.platform) {
  const { cwd, env, asUser = false } = place
  const options = { cwd, env, stdin: "ignore" } as const
  const call = asUser ? Shell.args : Shell.plainArgs
  if (platform !== "win32") return ChildProcess.make(shell, call(shell, line, cwd), options)
  // It takes what is written by rules of its own, which Node keeps to only in this mode.
  if (Shell.toKind(shell) === "cmd") {
    // The agent's "ls" must not be a file of that name in the project.
    const own = asUser ? env : { ...env, ...onlySearchPath }
    return ChildProcess.make(writingChinese + inOneLine(line), [], { ...options, env: own, shell })
  }
  if (!Shell.posix(shell)) return ChildProcess.make(shell, call(shell, inUtf8(line), cwd), options)

  // Git Bash takes its arguments apart in a way that costs backslashes, so the line travels as a variable.
  const args = call(shell, `eval "unset ${variable}; $${variable}"`, cwd.replaceAll("\\", "/"))
  return ChildProcess.make(shell, args, { ...options, env: { LANG: "C.UTF-8", ...env, [variable]: line } })
}

const variable = "KESTRUNE_COMMAND_LINE"

/** Nothing may stand before "using" and "param". */
const inUtf8 = (line: string) => (/^\s*(using|param)\b/i.test(line) ? line : `${preparation}\n${line}`)

/**
 * PowerShell writes into pipes, and reads from programs, in the old encoding of the system: GBK for most of our users.
 * Its progress bars would be XML there, and slow down every download.
 */
const preparation = `$ProgressPreference = "SilentlyContinue"
try { [Console]::OutputEncoding = $OutputEncoding = [Text.UTF8Encoding]::new($false) } catch {}`

const system = "%SystemRoot%\\System32"
/**
 * On a Windows in another language, cmd.exe writes question marks for Chinese names, unless it is told to use UTF-8. By
 * their bare names, these programs could be files of the project.
 */
const writingChinese = `(${system}\\chcp | ${system}\\findstr "936 65001" >nul || ${system}\\chcp 65001 >nul 2>&1) & `

/** Cmd.exe would run the first line and drop the others without a word. */
export const inOneLine = (text: string) =>
  text
    .trim()
    .replace(/"[^"]*"/g, (quoted) => quoted.replace(/\r?\n/g, " "))
    .replace(/\^\r?\n/g, "")
    .replace(/(?<=[(&|])\s*\n\s*|\s*\n\s*(?=[)&|])/g, " ")
    .replace(/\s*\n\s*/g, " & ")
