// Runs ripgrep and parses its output.

import { Effect, Fiber, Schema, Stream } from "effect"
import { ChildProcess } from "effect/process"
import type { ToolFailureReason } from "#common/tool/tool-failure.ts"
import { findEndlessFile } from "#server/project/endless-file.ts"
import type { AppProcess } from "#server/runtime/process/child-process.ts"

export class RipgrepError extends Schema.TaggedError<RipgrepError>()("RipgrepError", {
  message: Schema.String,
  cause: Schema.optionalKey(Schema.Defect())
}) {}

export class InvalidPatternError extends Schema.TaggedError<InvalidPatternError>()("InvalidPatternError", {
  message: Schema.String
}) {
  readonly reason: ToolFailureReason = "invalid"
}

interface RipgrepRun<Item> {
  readonly cwd: string
  readonly args: readonly string[]
  /** The separator of records in the output. */
  readonly separator: string
  /** Parses a record, in which each character stands for one byte. Returns undefined to skip it. */
  readonly parse: (record: string) => Item | undefined
}

/** Links are not followed by default, so that a search stays in its folder. */
const fixedArguments = ["--no-config", "--no-require-git", "--no-ignore-messages", "--color=never", "--glob=!.git"]

/**
 * Stops ripgrep when it has found `limit` items. Without its ignore files, a folder is searched completely if ripgrep
 * would never finish reading them.
 */
export const runRipgrep = <Item>(spawn: AppProcess["Service"]["spawn"], run: RipgrepRun<Item>, limit: number) =>
  Effect.gen(function* () {
    const endlessFile = Effect.map(findEndlessFile(run.cwd, "300 millis"), (path) => ({ path }))
    const outcome = yield* Effect.raceFirst(search(spawn, run, limit), endlessFile)
    if (!("path" in outcome)) return outcome
    yield* Effect.logWarning("searched without ignore files", outcome)
    return yield* search(spawn, { ...run, args: ["--no-ignore", ...run.args] }, limit)
  })

const search = <Item>(
  spawn: AppProcess["Service"]["spawn"],
  { cwd, args, separator, parse }: RipgrepRun<Item>,
  limit: number
): Effect.Effect<readonly Item[], RipgrepError | InvalidPatternError> =>
  Effect.gen(function* () {
    const { rgPath } = yield* Effect.promise(() => import("@vscode/ripgrep"))
    const child = yield* spawn(ChildProcess.make(rgPath, [...fixedArguments, ...args], { cwd, stdin: "ignore" }))
    const errorOutput = yield* Effect.forkScoped(Stream.mkString(Stream.decodeText(child.stderr)))

    const items: Item[] = []
    let rest = ""
    const read = (chunk: Uint8Array) => {
      const records = (rest + Buffer.from(chunk).toString("latin1")).split(separator)
      rest = records.pop() ?? ""
      for (const record of records) {
        const item = parse(record)
        if (item !== undefined) items.push(item)
      }
      return items.length < limit
    }
    yield* Stream.runForEachWhile(child.stdout, (chunk) => Effect.sync(() => read(chunk)))
    if (items.length >= limit) return items.slice(0, limit)

    const code = yield* child.exitCode
    const message = (yield* Fiber.join(errorOutput)).trim()
    // With "--no-messages", ripgrep also exits with 2 if it could not read a file.
    if (code < 2 || (code === 2 && message === "")) return items
    // Ripgrep was killed or could not be loaded, so the search is incomplete.
    if (code > 2) return yield* new RipgrepError({ message: message || `The search ended with code ${code}` })
    const isPattern = /regex parse error|error parsing regex/.test(message)
    return yield* isPattern ? new InvalidPatternError({ message }) : new RipgrepError({ message })
  }).pipe(
    Effect.scoped,
    Effect.catchTag("PlatformError", (cause) => new RipgrepError({ message: cause.message, cause })),
    Effect.withSpan("ripgrep")
  )
