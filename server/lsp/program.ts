// Runs language servers, their installers and formatters.

import { delimiter, dirname } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { type Duration, Effect, Exit, Schema } from "effect"
import { errorMessage } from "#server/runtime/error/text.ts"
import { Path } from "#server/runtime/global.ts"
import { commandEnvironment } from "#server/runtime/process/environment.ts"
import { type Child, Process } from "#server/runtime/process/process.ts"
import { endTree } from "#server/runtime/process/tree.ts"

/** The program, followed by its arguments. */
export type Command = readonly string[]

export type Environment = Readonly<Record<string, string>>

/**
 * Adds our own Node at the end of the PATH: many of these programs are Node scripts, and few researchers have Node
 * installed.
 */
export function programEnvironment(extraVariables: Environment = {}): NodeJS.ProcessEnv {
  const environment = { ...commandEnvironment(), ...extraVariables }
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
 * Runs a program and returns the beginning of its output. Fails if the exit code isn't 0. Interruption kills the
 * program and its child processes at once, because there is little time when the app is quitting.
 */
export function runProgram(command: Command, { cwd = Path.tmp, env, timeout = "10 seconds" }: RunOptions = {}) {
  const failure = (reason: unknown) => new ProgramError({ message: `${command.join(" ")}: ${errorMessage(reason)}` })
  const options = { cwd, env: programEnvironment(env), stdout: "pipe", stderr: "pipe", detached: true } as const
  return Effect.acquireUseRelease(
    Effect.try({ try: () => Process.spawn(command, options), catch: failure }),
    (child) => Effect.tryPromise({ try: () => outputOf(child), catch: failure }),
    (child, exit) => Effect.promise(() => endProgram(child, Exit.isFailure(exit)))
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
  // A background process that the program has started may keep its output open.
  await Promise.race([closed, sleep(250)])
  if (code !== 0) throw new Error(`exit code ${code}. ${output.stderr.slice(0, 2000)}`.trim())
  return output
}

async function endProgram({ pid, exited, stdio }: Child, hasFailed: boolean) {
  if (hasFailed && pid !== undefined) await endTree(pid, { signal: "SIGKILL", graceMs: 0 }).then(() => exited)
  for (const stream of stdio) stream?.destroy()
}

/** Runs a program to query its version or features. Returns undefined if it is missing or fails. */
export const probe = (command: Command) => Effect.orElseSucceed(runProgram(command), () => undefined)
