import { spawnSync } from "node:child_process"
import { assert, it } from "@effect/vitest"
import { Effect, Stream } from "effect"
import { ChildProcess } from "effect/process"
import { AppProcess, type RunOptions } from "#server/runtime/process/child-process.ts"

const sh = (script: string, options?: RunOptions) =>
  AppProcess.use(({ run }) => run(ChildProcess.make("/bin/sh", ["-c", script]), options)).pipe(
    Effect.provide(AppProcess.layer)
  )
function isAlive(pid: string) {
  try {
    return process.kill(Number(pid), 0)
  } catch {
    return false
  }
}

it.live("returns exit code and outputs, and closes the input", () =>
  Effect.gen(function* () {
    const apart = yield* sh("echo 输出; echo oops >&2; exit 3")
    assert.deepStrictEqual([apart.exitCode, apart.stdout.toString(), apart.stderr.toString()], [3, "输出\n", "oops\n"])
    assert.strictEqual((yield* sh("cat; echo end")).stdout.toString(), "end\n")
  })
)

it.live("keeps the first bytes of a long output without blocking the command", () =>
  Effect.gen(function* () {
    const result = yield* sh("head -c 1000000 /dev/zero | tr '\\0' x; exit 4", { maxOutputBytes: 10 })
    assert.deepStrictEqual(
      [result.stdout.toString(), result.stdoutTruncated, result.exitCode],
      ["x".repeat(10), true, 4]
    )
  })
)

it.live("doesn't wait for background processes of a command, and ends them", () =>
  Effect.gen(function* () {
    const { stdout } = yield* sh("sleep 300 & echo $!").pipe(Effect.timeout("20 seconds"))
    assert.isFalse(isAlive(stdout.toString()))
  })
)

it.live("stops a command at the timeout, and names it in the error", () =>
  Effect.gen(function* () {
    const error = yield* Effect.flip(sh("sleep 300", { timeout: 50 }))
    assert.strictEqual(error.message, "Command failed: /bin/sh -c 'sleep 300': Timed out")
  })
)

it.live("fails for a missing program", () =>
  Effect.gen(function* () {
    const { run } = yield* AppProcess
    const error = yield* Effect.flip(run(ChildProcess.make("no-such-program", ["a b"])))
    assert.match(error.message, /^Command failed: no-such-program 'a b': .*NotFound/)
  }).pipe(Effect.provide(AppProcess.layer))
)

it.live("kills a program that ignores SIGTERM when the server exits", () =>
  Effect.sync(() => {
    const script = `
      import { Effect, Stream } from "effect"
      import { ChildProcess } from "effect/process"
      import { AppProcess, stopProcess } from "#server/runtime/process/child-process.ts"
      await Effect.gen(function* () {
        const { spawn } = yield* AppProcess
        const stubborn = ["-c", "trap '' TERM; echo ready >&2; sleep 300"]
        const child = yield* spawn(ChildProcess.make("bash", stubborn, { stdout: "inherit" }))
        yield* Stream.runHead(child.stderr)
        yield* Effect.forkDetach(stopProcess(child), { startImmediately: true })
        process.exit()
      }).pipe(Effect.scoped, Effect.provide(AppProcess.layer), Effect.runPromise)`
    // Returns once all processes have closed the output.
    const { error } = spawnSync(process.execPath, ["--input-type=module", "-e", script], { timeout: 120_000 })
    assert.isUndefined(error)
  })
)

it.live("passes input to a command, and streams lines until a command fails", () =>
  Effect.gen(function* () {
    const { run, runStream } = yield* AppProcess
    const long = "论文\n".repeat(100_000)
    assert.strictEqual((yield* run(ChildProcess.make("cat"), { stdin: long })).stdout.toString(), long)

    const lines: string[] = []
    const command = ChildProcess.make("sh", ["-c", "printf '甲\\n\\n乙'; echo 糟糕 >&2; exit 1"])
    const reading = Stream.runForEach(runStream(command, { okExitCodes: [0] }), (line) =>
      Effect.succeed(lines.push(line))
    )
    assert.match((yield* Effect.flip(reading)).message, /^Command failed \(exit 1\): sh .*: 糟糕$/)
    assert.deepStrictEqual(lines, ["甲", "乙"])
  }).pipe(Effect.provide(AppProcess.layer))
)
