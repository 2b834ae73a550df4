// Runs one command line, for the agent's shell tool and for the user's own commands.

import { constants } from "node:os"
import { Effect, Fiber, type PlatformError, Stream } from "effect"
import { ChildProcess, type ChildProcessSpawner } from "effect/process"
import { Shell } from "#server/project/shell/shell.ts"
import { rootCause } from "#server/runtime/error/text.ts"
import { hostOf } from "#server/runtime/file/path.ts"
import { type AppProcess, sleepInSteps, stopProcess } from "#server/runtime/process/child-process.ts"
import { markedEnvironment } from "#server/runtime/process/left-running.ts"
import { ToolCallError } from "#server/tool/call-error.ts"
import { decodeOutput } from "#server/tool/shell/decode.ts"
import { ToolWatch } from "#server/tool/watch.ts"

interface Watcher {
  /** If not, what changes while it runs is somebody else's. */
  readonly canWrite: boolean
  readonly onOutput: (text: string) => Effect.Effect<void>
  /** Completes when the command has to be stopped, with the reason. */
  readonly stopWhen: Effect.Effect<string>
}

/** Shortens the error, because the platform's message repeats the whole command, which may be very long. */
function toStartError(error: PlatformError.PlatformError) {
  const { message } = rootCause(error)
  const isTooLong = /E2BIG|ENAMETOOLONG/.test(message)
  return notStarted(isTooLong ? "It is too long. Write long texts into a file with another tool" : message)
}

const notStarted = (reason: string) =>
  new ToolCallError({ reason: "notStarted", message: `The command was not started: ${reason}` })

/** Whether cmd.exe would run the command in the folder of Windows, because it can't work in one like "\\nas\papers". */
const runsElsewhere = ({ options: { shell, cwd = "" } }: ChildProcess.StandardCommand) =>
  typeof shell === "string" && Shell.toKind(shell) === "cmd" && hostOf(cwd, "win32") !== undefined

const networkFolderReason =
  "cmd.exe can't work in a network folder. The user can choose PowerShell as the shell in the settings, or connect the network folder as a drive and open it there"

/** Returns the exit code, or the reason if the command was stopped. Interruption stops the command and its children. */
export const runCommand = Effect.fnUntraced(function* (
  { spawn }: AppProcess["Service"],
  command: ChildProcess.StandardCommand,
  { canWrite, onOutput, stopWhen }: Watcher
) {
  if (runsElsewhere(command)) return yield* notStarted(networkFolderReason)
  const { beforeFirstChange, afterStart, programsID } = yield* ToolWatch
  if (canWrite) yield* beforeFirstChange
  const child = yield* Effect.mapError(spawn(canWrite ? withMark(command, programsID()) : command), toStartError)
  let isOver = false
  const stop = Effect.forkDetach(stopProcess(child), { startImmediately: true })
  yield* Effect.addFinalizer(() => {
    if (isOver) return Effect.void
    isOver = true
    return stop
  })
  if (canWrite) yield* afterStart(child.pid)
  // Background processes that the command has started go on after it. Their output is still read, because a full or
  // closed pipe would stop them.
  yield* child.unref
  const reading = yield* Stream.merge(decodeOutput(child.stdout), decodeOutput(child.stderr)).pipe(
    Stream.runForEach((text) => (isOver ? Effect.void : onOutput(text))),
    Effect.forkDetach
  )

  const outcome = yield* Effect.raceAllFirst([
    Effect.map(child.exitStatus, exitCode),
    stopWhen,
    // Never succeeds. Fails if the output can't be saved.
    Effect.andThen(Fiber.join(reading), Effect.never)
  ])
  if (typeof outcome === "string") yield* Effect.andThen(stop, child.exitStatus)
  yield* Effect.raceFirst(Fiber.join(reading), sleepInSteps(250, 10))
  isOver = true
  return outcome
}, Effect.scoped)

/** Programs in the background are recognised by it when the shell has ended. */
const withMark = ({ command, args, options }: ChildProcess.StandardCommand, id: string | undefined) =>
  ChildProcess.make(command, args, {
    ...options,
    env: { ...(options.env ?? process.env), ...(id && markedEnvironment(id)) }
  })

/** Like shells, returns 128 plus the number of the signal for a command that was killed. */
const exitCode = (status: ChildProcessSpawner.ExitStatus) =>
  status._tag === "Exited" ? status.code : 128 + (constants.signals[status.signal as NodeJS.Signals] ?? 0)
