// Runs package managers and installers.

import { mkdtempDisposable, open, readFile, writeFile } from "node:fs/promises"
import { join } from "node:path"
import { Effect } from "effect"
import { Path } from "#server/runtime/global.ts"
import { Process, type RunOptions } from "#server/runtime/process/process.ts"
import { keepRunningAtExit } from "#server/runtime/process/tree.ts"

type Options = Pick<RunOptions, "cwd" | "env" | "input">

/** Runs a command and returns its output. If it can't be started, the exit code is 1. */
export const runCommand = (command: readonly string[], options?: Options) =>
  Effect.promise(async () => {
    const { code, stdout, stderr } = await Process.run(command, { ...withNpmVariables(options), nothrow: true })
    return { code, stdout: stdout.toString(), stderr: stderr.toString() }
  })

/**
 * Runs an installer. It continues if the server exits, since an interrupted installation would be broken. So its input
 * and output are files: pipes would break.
 */
export const runInstaller = (command: readonly string[], { input = new Uint8Array(), ...options }: Options = {}) =>
  Effect.tryPromise(async () => {
    await using folder = await mkdtempDisposable(join(Path.tmp, "upgrade-"))
    const file = (name: string) => join(folder.path, name)
    await writeFile(file("input"), input)
    await using stdin = await open(file("input"))
    await using stdout = await open(file("output"), "w")
    await using stderr = await open(file("errors"), "w")
    const stdio = { stdin: stdin.fd, stdout: stdout.fd, stderr: stderr.fd }
    const child = Process.spawn(command, { ...withNpmVariables(options), ...stdio, detached: true })
    keepRunningAtExit(child)
    const code = await child.exited.catch(() => 1)
    return { code, stdout: await readFile(file("output"), "utf8"), stderr: await readFile(file("errors"), "utf8") }
  })

/**
 * Adds npm's variables, which contain the place of the user's global packages. Other child processes don't get them.
 */
function withNpmVariables(options: Options = {}): Options {
  const settings = Object.entries(process.env).filter(([name]) => /^npm_config_/i.test(name))
  return { ...options, env: { ...Object.fromEntries(settings), ...options.env } }
}
