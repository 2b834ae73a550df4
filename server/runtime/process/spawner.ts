// Wraps the platform's spawner, so that simple commands are started by the resident shells of `starter.ts`.

import type { Readable } from "node:stream"
import { NodeStream } from "@effect/platform-node"
import { Effect, Fiber, PlatformError, Predicate, Sink, Stream } from "effect"
import { type ChildProcess, ChildProcessSpawner } from "effect/process"
import { type Program, type StartedProgram, startThroughShell } from "#server/runtime/process/starter.ts"
import { sendSignal } from "#server/runtime/process/tree.ts"

type Spawn = ChildProcessSpawner.ChildProcessSpawner["Service"]["spawn"]

export const withStarters =
  (spawnDirectly: Spawn): Spawn =>
  (command) =>
    Effect.uninterruptibleMask(
      Effect.fnUntraced(function* (restore) {
        if (command._tag !== "StandardCommand") return yield* restore(spawnDirectly(command))
        const program = plainProgram(command)
        const started =
          program && (yield* Effect.tryPromise({ try: () => startThroughShell(program), catch: toSpawnError }))
        return yield* started === undefined ? restore(spawnDirectly(command)) : handleOf(started, command.options)
      })
    )

function plainProgram({ command, args, options }: ChildProcess.StandardCommand): Program | undefined {
  const { cwd = ".", env = process.env, stdin, forceKillAfter, ...others } = options
  const isPlain = stdin === "ignore" && Object.keys(others).length === 0
  return isPlain && args.every(Predicate.isString) && isText(env) ? { command, args, cwd, env } : undefined
}

/** Excludes environments with values of type `Redacted`, which the platform also accepts. */
const isText = (env: object): env is NodeJS.ProcessEnv => !Object.values(env).some(Predicate.isObject)

const handleOf = Effect.fnUntraced(function* (child: StartedProgram, options: ChildProcess.CommandOptions) {
  const { pid } = child
  const exit = yield* Effect.forkDetach(Effect.tryPromise({ try: () => child.exited, catch: toSpawnError }), {
    startImmediately: true
  })
  const exitCode = Effect.map(Fiber.join(exit), ChildProcessSpawner.ExitCode)
  const stdout = streamOf(child.stdout)
  const stderr = streamOf(child.stderr)

  const groupHasEnded = Effect.gen(function* () {
    yield* Fiber.await(exit)
    while (sendSignal(-pid, 0)) yield* Effect.sleep("10 millis")
  })
  const kill = Effect.fnUntraced(function* ({ killSignal = "SIGTERM", forceKillAfter }: ChildProcess.KillOptions = {}) {
    if (!sendSignal(-pid, killSignal as NodeJS.Signals)) return
    yield* Effect.timeoutOption(groupHasEnded, forceKillAfter ?? "1 second")
    if (forceKillAfter !== undefined) sendSignal(-pid, "SIGKILL")
    yield* Fiber.await(exit)
  })

  let isOwned = true
  yield* Effect.addFinalizer(() => {
    if (!isOwned) return Effect.void
    child.stdout.destroy()
    child.stderr.destroy()
    return kill(options)
  })

  const setOwned = (value: boolean) => Effect.sync(() => void (isOwned = value))
  return ChildProcessSpawner.makeHandle({
    pid: ChildProcessSpawner.ProcessId(pid),
    exitCode,
    exitStatus: Effect.map(exitCode, (code) => ({ _tag: "Exited", code })),
    isRunning: Effect.sync(() => exit.pollUnsafe() === undefined),
    kill,
    stdin: Sink.drain,
    stdout,
    stderr,
    all: Stream.merge(stdout, stderr),
    getInputFd: () => Sink.drain,
    getOutputFd: () => Stream.empty,
    unref: Effect.as(setOwned(false), setOwned(true))
  })
})

const streamOf = (pipe: Readable) => NodeStream.fromReadable({ evaluate: () => pipe, onError: toSpawnError })

const toSpawnError = (cause: unknown) =>
  PlatformError.systemError({ _tag: "Unknown", module: "ChildProcess", method: "spawn", cause })
