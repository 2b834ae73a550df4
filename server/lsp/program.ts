// How language servers, their installers and formatters are run.

import { delimiter, dirname } from "node:path"
import { type Duration, Effect } from "effect"
import { ChildProcess } from "effect/process"
import { AppProcess, AppProcessError } from "#server/runtime/child-process.ts"
import { commandEnvironment } from "#server/runtime/environment.ts"
import { Path } from "#server/runtime/global.ts"

/** The program, then its arguments. */
export type Command = ReadonlyArray<string>

export type Environment = Readonly<Record<string, string>>

/** Many of these programs are scripts for Node, which few researchers have installed: ours comes last in the path. */
export const programEnvironment = (own: Environment = {}): NodeJS.ProcessEnv => {
  const environment = { ...commandEnvironment(), ...own }
  const folders = [environment["PATH"], Path.bin, dirname(process.execPath)]
  return { ...environment, PATH: folders.filter(Boolean).join(delimiter) }
}

interface RunOptions {
  readonly cwd?: string
  readonly env?: Environment | undefined
  readonly timeout?: Duration.Input
}

/** Runs a program to its end and gives what it printed. An exit code other than 0 is a failure. */
export const runProgram = Effect.fnUntraced(function* ([program = "", ...args]: Command, options: RunOptions = {}) {
  const processes = yield* AppProcess
  const { cwd, env, timeout = "10 seconds" } = options
  const { command, exitCode, ...output } = yield* processes.run(
    ChildProcess.make(program, args, { cwd, env: programEnvironment(env), forceKillAfter: "1 second" }),
    { timeout, maxOutputBytes: 64 * 1024, maxErrorBytes: 4 * 1024 }
  )
  const [stdout, stderr] = [output.stdout.toString(), output.stderr.toString()]
  if (exitCode !== 0) return yield* new AppProcessError({ command, exitCode, stderr })
  return { stdout, stderr }
})

/** Asks a program about itself; nothing when it is missing or fails. */
export const probe = (command: Command) => Effect.orElseSucceed(runProgram(command), () => undefined)
