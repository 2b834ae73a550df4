// How language servers, their installers and formatters are run.

import { delimiter, dirname } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { type Duration, Effect, Exit, Schema } from "effect"
import { errorMessage } from "#server/runtime/error/text.ts"
import { Path } from "#server/runtime/global.ts"
import { commandEnvironment } from "#server/runtime/process/environment.ts"
import { type Child, Process } from "#server/runtime/process/process.ts"
import { endTree } from "#server/runtime/process/tree.ts"

/** The program, then its arguments. */
export type Command = readonly string[]

export type Environment = Readonly<Record<string, string>>

/** Many of these programs are scripts for Node, which few researchers have installed: ours comes last in the path. */
export function programEnvironment(own: Environment = {}): NodeJS.ProcessEnv {
  const environment = { ...commandEnvironment(), ...own }
  const folders = [environment["PATH"], Path.bin, dirname(process.execPath)]
  return { ...environment, PATH: folders.filter(Boolean).join(delimiter) }
}

interface RunOptions {
  readonly cwd?: string
  readonly env?: Environment | undefined
  readonly timeout?: Duration.Input
}

class ProgramError extends Schema.TaggedError<ProgramError>()("ProgramError", { message: Schema.String }) {}

/**
 * Runs a program to its end and gives the beginning of what it printed. An exit code other than 0 is a failure. One that
 * is stopped is killed at once, with all that it has started: a server that is ending has little time to undo its work.
 */
export function runProgram(command: Command, { cwd = Path.tmp, env, timeout = "10 seconds" }: RunOptions = {}) {
  const failure = (reason: unknown) => new ProgramError({ message: `${command.join(" ")}: ${errorMessage(reason)}` })
  const options = { cwd, env: programEnvironment(env), stdout: "pipe", stderr: "pipe", detached: true } as const
  return Effect.acquireUseRelease(
    Effect.try({ try: () => Process.spawn(command, options), catch: failure }),
    (child) => Effect.tryPromise({ try: () => outputOf(child), catch: failure }),
    (child, exit) => Effect.promise(() => end(child, Exit.isFailure(exit)))
  ).pipe(Effect.timeoutOrElse({ duration: timeout, orElse: () => failure("Timed out") }))
}

async function outputOf(child: Child) {
  const output = { stdout: "", stderr: "" }
  for (const name of ["stdout", "stderr"] as const) {
    child[name]!.setEncoding("utf8").on(
      "data",
      (text: string) => output[name].length < 64_000 && (output[name] += text)
    )
  }
  const closed = new Promise((resolve) => child.once("close", resolve))
  const code = await child.exited
  // A daemon that it has left for its next run may hold the outputs open.
  await Promise.race([closed, sleep(250)])
  if (code !== 0) throw new Error(`exit code ${code}. ${output.stderr.slice(0, 2000)}`.trim())
  return output
}

async function end({ pid, exited, stdio }: Child, hasFailed: boolean) {
  if (hasFailed && pid !== undefined) await endTree(pid, { signal: "SIGKILL", graceMs: 0 }).then(() => exited)
  for (const stream of stdio) stream?.destroy()
}

/** Asks a program about itself; nothing when it is missing or fails. */
export const probe = (command: Command) => Effect.orElseSucceed(runProgram(command), () => undefined)
