// Programs that the server runs to their end.

import { NodeServices } from "@effect/platform-node"
import { Context, type Duration, Effect, Fiber, Layer, type PlatformError, Schema, Stream } from "effect"
import { ChildProcess, ChildProcessSpawner, CommandLine } from "effect/process"
import { LayerNode } from "#server/runtime/layer-node.ts"

export class AppProcessError extends Schema.TaggedError<AppProcessError>()("AppProcessError", {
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
  readonly timeout?: Duration.Input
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
    /** A non-zero exit code is no failure; it stands in the result. Interruption ends the whole process tree. */
    readonly run: (
      command: ChildProcess.StandardCommand,
      options?: RunOptions
    ) => Effect.Effect<RunResult, AppProcessError>
    readonly spawn: ChildProcessSpawner.ChildProcessSpawner["Service"]["spawn"]
  }
>()("@kestrune/AppProcess") {
  static readonly layer = Layer.effect(AppProcess, Effect.gen(make)).pipe(Layer.provide(NodeServices.layer))

  static readonly node = LayerNode.make({ service: AppProcess, layer: AppProcess.layer })
}

function* make() {
  const { spawn } = yield* ChildProcessSpawner.ChildProcessSpawner

  const run = Effect.fn("AppProcess.run")(function* (
    { command, args, options: commandOptions }: ChildProcess.StandardCommand,
    options: RunOptions = {}
  ) {
    const description = CommandLine.display([command, ...args])
    const work = Effect.gen(function* () {
      const child = yield* spawn(
        ChildProcess.make(command, args, { forceKillAfter: "3 seconds", stdin: "ignore", ...commandOptions })
      )
      const stdout = yield* collect(child.stdout, options.maxOutputBytes)
      const stderr = yield* collect(child.stderr, options.maxErrorBytes)
      const exitCode = yield* child.exitCode
      // What the command left running in the background may hold its outputs open.
      yield* Effect.timeoutOption(Fiber.joinAll([stdout.reading, stderr.reading]), "250 millis")
      return {
        command: description,
        exitCode,
        stdout: stdout.bytes(),
        stderr: stderr.bytes(),
        stdoutTruncated: stdout.isTruncated(),
        stderrTruncated: stderr.isTruncated()
      }
    }).pipe(
      Effect.scoped,
      Effect.mapError((cause) => new AppProcessError({ command: description, cause }))
    )
    if (options.timeout === undefined) return yield* work
    return yield* Effect.timeoutOrElse(work, {
      duration: options.timeout,
      orElse: () => Effect.fail(new AppProcessError({ command: description, cause: new Error("Timed out") }))
    })
  })

  return AppProcess.of({ run, spawn })
}

/** Process groups that were told to end and have not done so yet. */
const stopping = new Set<number>()
process.once("exit", () => {
  for (const group of stopping) {
    try {
      process.kill(-group, "SIGKILL")
    } catch {
      // It has just ended.
    }
  }
})

/** Ends a program with all that it has started: after three seconds by force, and at the latest when the server ends. */
export const stopProcess = ({ pid, kill }: ChildProcessSpawner.ChildProcessHandle) =>
  Effect.suspend(() => {
    stopping.add(pid)
    const stopped = Effect.ignore(kill({ forceKillAfter: "3 seconds" }))
    return Effect.andThen(
      stopped,
      Effect.sync(() => stopping.delete(pid))
    )
  })

/** Keeps the first bytes and reads on to the end, so that the command never waits for a full pipe. */
const collect = (output: Stream.Stream<Uint8Array, PlatformError.PlatformError>, maxBytes = Infinity) =>
  Effect.gen(function* () {
    const kept: Array<Uint8Array> = []
    let size = 0
    const keep = (chunk: Uint8Array) => {
      if (size < maxBytes) kept.push(chunk.subarray(0, maxBytes - size))
      size += chunk.length
    }
    const reading = yield* Effect.forkScoped(Stream.runForEach(output, (chunk) => Effect.sync(() => keep(chunk))))
    return { reading, bytes: () => Buffer.concat(kept), isTruncated: () => size > maxBytes }
  })
