// One command line from its start to its end, for the agent and for the user alike.

import { constants } from "node:os"
import { Effect, Fiber, type PlatformError, Schema, Stream } from "effect"
import type { ChildProcess, ChildProcessSpawner } from "effect/process"
import { innermost } from "#server/runtime/error/text.ts"
import { type AppProcess, awakeFor, stopProcess } from "#server/runtime/process/child-process.ts"
import { decodeOutput } from "#server/tool/shell/decode.ts"
import { ToolWatch } from "#server/tool/watch.ts"

interface Watcher {
  readonly onOutput: (text: string) => Effect.Effect<void>
  /** Gives the reason for which the command is stopped before its end. */
  readonly stopWhen: Effect.Effect<string>
}

class CommandNotStarted extends Schema.TaggedError<CommandNotStarted>()("CommandNotStarted", {
  message: Schema.String
}) {}

/** The platform's error repeats the whole command, and one that is too long for the system would fill the conversation. */
function notStarted(error: PlatformError.PlatformError) {
  const { message } = innermost(error)
  const isTooLong = /E2BIG|ENAMETOOLONG/.test(message)
  const reason = isTooLong ? "It is too long. Write long texts into a file with another tool" : message
  return new CommandNotStarted({ message: `The command was not started: ${reason}` })
}

/** Gives the exit code, or why the command was stopped. Interruption stops it too, with all that it has started. */
export const runCommand = Effect.fnUntraced(function* (
  { spawn }: AppProcess["Service"],
  command: ChildProcess.StandardCommand,
  { onOutput, stopWhen }: Watcher
) {
  yield* (yield* ToolWatch).begins
  const child = yield* Effect.mapError(spawn(command), notStarted)
  let isOver = false
  const stop = Effect.forkDetach(stopProcess(child), { startImmediately: true })
  yield* Effect.addFinalizer(() => {
    if (isOver) return Effect.void
    isOver = true
    return stop
  })
  // What the command leaves in the background goes on after it. Its output is read to the end, since a full or a
  // broken pipe would stop it.
  yield* child.unref
  const reading = yield* Stream.merge(decodeOutput(child.stdout), decodeOutput(child.stderr)).pipe(
    Stream.runForEach((text) => (isOver ? Effect.void : onOutput(text))),
    Effect.forkDetach
  )

  const end = yield* Effect.raceAllFirst([
    Effect.map(child.exitStatus, exitCode),
    stopWhen,
    // Only fails: an output that can't be saved is not thrown away in silence.
    Effect.andThen(Fiber.join(reading), Effect.never)
  ])
  if (typeof end === "string") yield* Effect.andThen(stop, child.exitStatus)
  yield* Effect.raceFirst(Fiber.join(reading), awakeFor(250, 10))
  isOver = true
  return end
}, Effect.scoped)

/** As shells count: a command that a signal ended has 128 and the number of the signal. */
const exitCode = (status: ChildProcessSpawner.ExitStatus) =>
  status._tag === "Exited" ? status.code : 128 + (constants.signals[status.signal as NodeJS.Signals] ?? 0)
