// The service that runs other programs.

import { NodeServices } from "@effect/platform-node"
import { Context, type Duration, Effect, Fiber, Layer, type PlatformError, Schema, Stream } from "effect"
import { ChildProcess, ChildProcessSpawner, CommandLine } from "effect/process"
import { decodeAnyEncoding } from "#common/encoding/encoding.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { withStarters } from "#server/runtime/process/spawner.ts"
import { killAtExit } from "#server/runtime/process/tree.ts"
import { untilAborted } from "#server/runtime/signal.ts"

class AppProcessError extends Schema.TaggedError<AppProcessError>()("AppProcessError", {
  command: Schema.String,
  exitCode: Schema.optionalKey(Schema.Finite),
  stderr: Schema.optionalKey(Schema.String),
  cause: Schema.optionalKey(Schema.Defect())
}) {
  override get message() {
    const exit = this.exitCode === undefined ? "" : ` (exit ${this.exitCode})`
    const detail = this.stderr?.trim() || (this.cause instanceof Error ? this.cause.message : this.cause)
    return `Command failed${exit}: ${this.command}${detail === undefined ? "" : `: ${detail}`}`
  }
}

export interface RunOptions {
  readonly maxOutputBytes?: number
  readonly maxErrorBytes?: number
  /** Returns both outputs in `stdout`, in the order in which they arrived. */
  readonly combineOutput?: boolean
  readonly stdin?: string | Uint8Array
  readonly timeout?: Duration.Input
  readonly signal?: AbortSignal
}

interface RunStreamOptions extends Pick<RunOptions, "maxErrorBytes" | "signal"> {
  readonly includeStderr?: boolean
  /** The stream fails at its end for any other exit code. If empty, all are accepted. */
  readonly okExitCodes?: readonly number[]
}

export interface RunResult {
  readonly command: string
  readonly exitCode: number
  readonly stdout: Buffer
  readonly stderr: Buffer
  readonly stdoutTruncated: boolean
  readonly stderrTruncated: boolean
}

export class AppProcess extends Context.Service<
  AppProcess,
  {
    /** Succeeds with any exit code, which is in the result. Interruption kills the whole process tree. */
    readonly run: (command: ChildProcess.Command, options?: RunOptions) => Effect.Effect<RunResult, AppProcessError>
    /** Streams the non-empty lines of the output. */
    readonly runStream: (
      command: ChildProcess.Command,
      options?: RunStreamOptions
    ) => Stream.Stream<string, AppProcessError>
    readonly spawn: ChildProcessSpawner.ChildProcessSpawner["Service"]["spawn"]
  }
>()("@kestrune/AppProcess") {
  static readonly layer = Layer.effect(AppProcess, Effect.gen(make)).pipe(Layer.provide(NodeServices.layer))
  static readonly node = LayerNode.makeGlobalNode({ service: AppProcess, layer: AppProcess.layer })
}

function* make() {
  const spawn = withStarters((yield* ChildProcessSpawner.ChildProcessSpawner).spawn)

  const run = Effect.fn("AppProcess.run")(
    function* (command: ChildProcess.Command, options: RunOptions = {}) {
      const { stdin, combineOutput = false } = options
      if (stdin !== undefined && command._tag !== "StandardCommand") {
        return yield* Effect.fail(new Error("stdin option only supports StandardCommand; received PipedCommand"))
      }
      const child = yield* spawn(prepare(command, stdin))
      const stdout = yield* collectOutput(combineOutput ? child.all : child.stdout, options.maxOutputBytes)
      const stderr = yield* collectOutput(combineOutput ? Stream.empty : child.stderr, options.maxErrorBytes)
      const exitCode = yield* child.exitCode
      // Waits only briefly for the rest of the output, because background processes may keep the pipes open.
      yield* Effect.raceFirst(Fiber.joinAll([stdout.reading, stderr.reading]), sleepInSteps(250, 10))
      return {
        command: describe(command),
        exitCode,
        stdout: stdout.bytes(),
        stderr: stderr.bytes(),
        stdoutTruncated: stdout.isTruncated(),
        stderrTruncated: stderr.isTruncated()
      }
    },
    Effect.scoped,
    (work, command, { timeout, signal } = {}) =>
      work.pipe(
        (work) => (timeout === undefined ? work : Effect.raceFirst(work, Effect.delay(failTimedOut, timeout))),
        (work) => (signal === undefined ? work : Effect.raceFirst(work, failWhenAborted(signal))),
        Effect.mapError(failureOf(command))
      )
  )

  const streamLines = Effect.fnUntraced(function* (command: ChildProcess.Command, options: RunStreamOptions) {
    const { includeStderr = false, okExitCodes = [] } = options
    const child = yield* spawn(prepare(command))
    const stderr = yield* collectOutput(includeStderr ? Stream.empty : child.stderr, options.maxErrorBytes)
    const checkExit = Effect.gen(function* () {
      const exitCode = yield* child.exitCode
      if (okExitCodes.length === 0 || okExitCodes.includes(exitCode)) return
      yield* Effect.raceFirst(Fiber.join(stderr.reading), sleepInSteps(250, 10))
      return yield* new AppProcessError({
        command: describe(command),
        exitCode,
        stderr: decodeAnyEncoding(stderr.bytes())
      })
    })
    return (includeStderr ? child.all : child.stdout).pipe(
      Stream.decodeText(),
      Stream.splitLines,
      Stream.filter((line) => line !== ""),
      Stream.concat(Stream.fromEffectDrain(checkExit))
    )
  })

  const runStream = (command: ChildProcess.Command, options: RunStreamOptions = {}) =>
    Stream.unwrap(streamLines(command, options)).pipe(
      Stream.interruptWhen(options.signal === undefined ? Effect.never : failWhenAborted(options.signal)),
      Stream.mapError(failureOf(command))
    )

  return AppProcess.of({ run, runStream, spawn })
}

/** Stops a program and its process group. Kills them after three seconds, or when the server ends. */
export const stopProcess = ({ pid, kill }: ChildProcessSpawner.ChildProcessHandle) =>
  Effect.suspend(() => {
    const release = killAtExit(-pid)
    return Effect.andThen(Effect.ignore(kill({ forceKillAfter: "3 seconds" })), Effect.sync(release))
  })

/**
 * Sleeps in steps, so that a pause of the process counts as one step at most. A timeout then doesn't expire while the
 * computer sleeps or the event loop is blocked.
 */
export const sleepInSteps = Effect.fnUntraced(function* (ms: number, stepMs: number) {
  for (let left = ms; left > 0; left -= stepMs) yield* Effect.sleep(Math.min(left, stepMs))
})

const prepare = (command: ChildProcess.Command, stdin?: string | Uint8Array) =>
  command._tag !== "StandardCommand"
    ? command
    : ChildProcess.make(command.command, command.args, {
        forceKillAfter: "3 seconds",
        stdin: "ignore",
        ...command.options,
        ...(stdin !== undefined && { stdin: Stream.succeed(typeof stdin === "string" ? Buffer.from(stdin) : stdin) })
      })

const describe = (command: ChildProcess.Command): string =>
  command._tag === "StandardCommand"
    ? CommandLine.display([command.command, ...command.args])
    : `${describe(command.left)} | ${describe(command.right)}`

const failureOf = (command: ChildProcess.Command) => (cause: unknown) =>
  cause instanceof AppProcessError ? cause : new AppProcessError({ command: describe(command), cause })

const failTimedOut = Effect.failSync(() => new Error("Timed out"))
const failWhenAborted = (signal: AbortSignal) =>
  Effect.flatMap(untilAborted(signal), () => Effect.fail<unknown>(signal.reason))

/** Keeps the first `maxBytes` and reads the rest too, so that a full pipe never blocks the command. */
const collectOutput = (output: Stream.Stream<Uint8Array, PlatformError.PlatformError>, maxBytes = Infinity) =>
  Effect.gen(function* () {
    const chunks: Uint8Array[] = []
    let size = 0
    const keep = (chunk: Uint8Array) => {
      if (size < maxBytes) chunks.push(chunk.subarray(0, maxBytes - size))
      size += chunk.length
    }
    const reading = yield* Effect.forkScoped(Stream.runForEach(output, (chunk) => Effect.sync(() => keep(chunk))))
    return { reading, bytes: () => Buffer.concat(chunks), isTruncated: () => size > maxBytes }
  })
