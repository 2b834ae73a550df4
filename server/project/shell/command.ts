// Builds the process that runs a command in a shell.

import { ChildProcess } from "effect/process"
import { foldersToPython, searchPathOnlyEnvironment } from "#common/node/search-path.ts"
import { quoteForShell } from "#common/text/quote-for-shell.ts"
import { Shell } from "#server/project/shell/shell.ts"

interface ShellContext {
  readonly cwd: string
  readonly env: NodeJS.ProcessEnv
  /** Loads the start files of the user's shell, so that the user's aliases and programs are available. */
  readonly asUser?: boolean
}

/** Returns the child process that runs a command. Its stdin is empty. */
export function shellCommand(shell: string, line: string, context: ShellContext, platform = process.platform) {
  const { cwd, asUser = false } = context
  // With other values, `cd` could enter another folder than the one in which the user has allowed the command. If the
  // working directory is a link, ".." is the folder that holds the link.
  const env = asUser ? context.env : { ...context.env, CDPATH: "", PWD: cwd, OLDPWD: cwd }
  const options = { cwd, env, stdin: "ignore" } as const
  const argumentsFor = asUser ? Shell.args : Shell.plainArgs
  if (platform !== "win32") {
    const code = asUser && Shell.posix(shell) ? withActivePython(line, env) : line
    return ChildProcess.make(shell, argumentsFor(shell, code, cwd), options)
  }
  // cmd.exe has its own quoting rules, which Node follows only with the option `shell`.
  if (Shell.toKind(shell) === "cmd") {
    // Windows searches the current folder first, so a file named "ls" in the project could be run in place of the
    // program.
    const environment = asUser ? env : { ...env, ...searchPathOnlyEnvironment }
    const command = runsBatchFile(line) ? inOneLine(line) : useUtf8CodePage + inOneLine(line)
    return ChildProcess.make(command, [], { ...options, env: environment, shell })
  }
  if (!Shell.posix(shell)) return ChildProcess.make(shell, argumentsFor(shell, withUtf8Output(line), cwd), options)

  // Git Bash loses backslashes when it parses its arguments, so the command is passed in a variable.
  const args = argumentsFor(shell, `eval "unset ${commandVariable}; $${commandVariable}"`, cwd.replaceAll("\\", "/"))
  return ChildProcess.make(shell, args, { ...options, env: { LANG: "C.UTF-8", ...env, [commandVariable]: line } })
}

/** The user's start files may put the programs of the system, or of conda's base environment, before it. */
function withActivePython(line: string, env: NodeJS.ProcessEnv) {
  const first = foldersToPython(env).join(":")
  return first === "" ? line : `PATH=${quoteForShell(first)}:"$PATH"\n${line}`
}

const commandVariable = "KESTRUNE_COMMAND_LINE"

/**
 * Windows reads a batch file in the encoding that the console prints. It must be the one of a double-click, or a "cd"
 * into a Chinese folder fails, and the lines after it change another folder.
 */
const runsBatchFile = (line: string) => /\.(bat|cmd)\b/i.test(line)

/** "using" and "param" must come first in a script. */
function withUtf8Output(line: string) {
  if (/^\s*(using|param)\b/i.test(line)) return line
  return [hideProgress, ...(runsBatchFile(line) ? [] : [useUtf8Output]), line].join("\n")
}

/** PowerShell's progress bars would appear as XML, and slow down every download. */
const hideProgress = '$ProgressPreference = "SilentlyContinue"'

/** PowerShell uses the legacy encoding of the system for pipes, which is GBK for most of our users. */
const useUtf8Output = "try { [Console]::OutputEncoding = $OutputEncoding = [Text.UTF8Encoding]::new($false) } catch {}"

/**
 * Without this, cmd.exe prints GBK, in which the name of a folder may look like other letters in UTF-8, or question
 * marks on a Windows in another language. The program is named with its full path, since the project may contain a file
 * with its name.
 */
const useUtf8CodePage = "%SystemRoot%\\System32\\chcp 65001 >nul 2>&1 & "

/** Joins the lines of a command. cmd.exe would run the first line and silently ignore the others. */
export const inOneLine = (text: string) =>
  text
    .trim()
    .replace(/"[^"]*"/g, (quoted) => quoted.replace(/\r?\n/g, " "))
    .replace(/\^\r?\n/g, "")
    .replace(/(?<=[(&|])\s*\n\s*|\s*\n\s*(?=[)&|])/g, " ")
    .replace(/\s*\n\s*/g, " & ")
