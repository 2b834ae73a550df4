// Runs the project's start commands in a new worktree.

import { Effect } from "effect"
import { shellCommand } from "#server/project/shell/command.ts"
import { Shell } from "#server/project/shell/shell.ts"
import type { AppProcess } from "#server/runtime/process/child-process.ts"
import { commandEnvironment } from "#server/runtime/process/environment.ts"

interface StartScripts {
  readonly directory: string
  /** The configured shell, if any. */
  readonly shell: string | undefined
  readonly commands: readonly (string | undefined)[]
}

/** Runs the commands in the user's shell, one after the other. If one fails, this logs it and skips the rest. */
export const runStartScripts = Effect.fnUntraced(
  function* (processes: AppProcess["Service"], { directory, shell, commands }: StartScripts) {
    const program = Shell.preferred(shell)
    for (const command of commands.flatMap((line) => line?.trim() || [])) {
      const { exitCode, stderr } = yield* processes.run(
        shellCommand(program, command, { cwd: directory, env: commandEnvironment(), asUser: true }),
        { maxOutputBytes: 0, maxErrorBytes: 4000 }
      )
      if (exitCode !== 0)
        return yield* Effect.logError(failureMessage, { directory, exitCode, error: stderr.toString() })
    }
  },
  (work, _, { directory }) =>
    Effect.catch(work, ({ message }) => Effect.logError(failureMessage, { directory, error: message }))
)

const failureMessage = "worktree start task failed"
