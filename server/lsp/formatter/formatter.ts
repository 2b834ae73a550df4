// Runs the project's formatter on files that the agent has written.

import { isUtf8 } from "node:buffer"
import { extname, join } from "node:path"
import { Clock, Context, Effect, Fiber, FiberSet, Layer } from "effect"
import { generateID } from "#common/identifier.ts"
import type { ConfigInfo } from "#common/records/config/config.ts"
import type { FormatterStatus } from "#common/records/lsp.ts"
import { Config } from "#server/config/config.ts"
import { Npm } from "#server/config/npm/npm.ts"
import { catalog, type Formatter, type FormatterContext } from "#server/lsp/formatter/catalog.ts"
import { probe, runProgram } from "#server/lsp/program.ts"
import { makeTrustCheck, signsOfCommand, withoutFolderModules } from "#server/lsp/trust.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { Path } from "#server/runtime/global.ts"
import { containsPath, currentInstance, perInstance } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { RuntimeFlags } from "#server/runtime/runtime-flags.ts"

export class Formatters extends Context.Service<
  Formatters,
  {
    readonly init: () => Effect.Effect<void>
    readonly status: () => Effect.Effect<readonly FormatterStatus[]>
    /**
     * Runs the first formatter that applies to the file, and returns whether the file has changed. If the formatter
     * fails, the file keeps its text.
     */
    readonly file: (path: string) => Effect.Effect<boolean>
  }
>()("@kestrune/Formatters") {
  static readonly layer = Layer.effect(Formatters, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: Formatters,
    layer: Formatters.layer,
    dependencies: [Config.node, FSUtil.node, Npm.node, RuntimeFlags.node]
  })
}

const timeoutMs = 30_000

function* make() {
  const config = yield* Config
  const fs = yield* FSUtil
  const npm = yield* Npm
  const { experimentalOxfmt } = yield* RuntimeFlags

  const state = yield* perInstance(
    Effect.gen(function* () {
      const { directory, worktree } = yield* currentInstance
      const runOnce = yield* makeOnce
      const context: FormatterContext = {
        fs,
        experimentalOxfmt,
        findUp: (...targets) => fs.up({ targets, start: directory, stop: worktree }),
        fromNpm: (name) => runOnce(name, npm.which(name)),
        output: (command) =>
          runOnce(
            command.join("\0"),
            Effect.map(probe(command), (output) => output?.stdout)
          )
      }
      const formatters = configuredFormatters((yield* config.get()).formatter)
      const mayRun = yield* makeTrustCheck("formatter", formatters.map(asProgram))
      return { context, formatters, mayRun }
    })
  )

  const commandOf = ({ name, enabled }: Formatter, context: FormatterContext) =>
    Effect.catch(enabled(context), logFailure("formatter unavailable", { name }))

  const file = Effect.fn("Formatters.file")(function* (path: string) {
    const { context, formatters, mayRun } = yield* state
    const instance = yield* currentInstance
    if (!containsPath(path, instance)) return false
    for (const formatter of formatters) {
      // Checks the permission first, so that no formatter is downloaded that may not run.
      if (!formatter.extensions.includes(extname(path)) || !(yield* mayRun(asProgram(formatter), path))) continue
      const command = yield* commandOf(formatter, context)
      if (command === false) continue
      const { name, environment: env } = formatter
      const isolated = yield* Effect.provideService(withoutFolderModules(command, instance.directory), FSUtil, fs)
      const commandForFile = isolated.map((word) => word.replaceAll("$FILE", () => path))
      return yield* rewrite(
        path,
        runProgram(commandForFile, { cwd: instance.directory, env, timeout: timeoutMs })
      ).pipe(Effect.catch(logFailure("formatter failed", { name, path })), Effect.provideService(FSUtil, fs))
    }
    return false
  })

  const status = Effect.fn("Formatters.status")(function* () {
    const { context, formatters, mayRun } = yield* state
    const statusOf = Effect.fnUntraced(function* (formatter: Formatter) {
      const { name, extensions } = formatter
      const enabled = (yield* mayRun(asProgram(formatter))) && (yield* commandOf(formatter, context)) !== false
      return { name, extensions, enabled }
    })
    return yield* Effect.forEach(formatters, statusOf, { concurrency: "unbounded" })
  })

  return Formatters.of({ init: () => Effect.asVoid(state), status, file })
}

/**
 * Runs each slow search, a download or a process, only once. All callers share its time limit: after it, a stalled
 * download continues in the background without delaying further writes.
 */
const makeOnce = Effect.gen(function* () {
  const fork = yield* FiberSet.makeRuntime<never, string | undefined, never>()
  const searches = new Map<string, { readonly fiber: Fiber.Fiber<string | undefined>; readonly deadline: number }>()
  return Effect.fnUntraced(function* (key: string, find: Effect.Effect<string | undefined>) {
    const now = yield* Clock.currentTimeMillis
    const { fiber, deadline } = searches.get(key) ?? { fiber: fork(find), deadline: now + timeoutMs }
    searches.set(key, { fiber, deadline })
    const duration = Math.max(0, deadline - now)
    return yield* (
      fiber.pollUnsafe() ?? Effect.timeoutOrElse(Fiber.join(fiber), { duration, orElse: () => Effect.undefined })
    )
  })
})

const asProgram = ({ name, signs }: Formatter) => ({ id: name, signs })

const logFailure = (message: string, details: object) => (error: unknown) =>
  Effect.as(Effect.logWarning(message, { ...details, error: errorMessage(error) }), false as const)

/** Formatters that the user has configured come first. One with its own command applies to every project. */
function configuredFormatters(setting: ConfigInfo["formatter"]): readonly Formatter[] {
  if (!setting) return []
  const entries = setting === true ? {} : setting
  const configured = Object.entries(entries).flatMap(([name, { disabled, command, environment, extensions }]) => {
    if (disabled === true) return []
    const builtin = catalog.find((formatter) => formatter.name === name)
    const enabled = command?.length ? () => Effect.succeed(command) : builtin?.enabled
    const never = () => Effect.succeed(false as const)
    const signs = [...(builtin?.signs ?? []), ...signsOfCommand(command ?? [])]
    return [
      { name, environment, extensions: extensions ?? builtin?.extensions ?? [], enabled: enabled ?? never, signs }
    ]
  })
  return [...configured, ...catalog.filter(({ name }) => !Object.hasOwn(entries, name))]
}

/**
 * Runs the formatter, which writes the file in place, and returns whether the file has changed. If the formatter fails,
 * is interrupted or damages the text, the old content is restored, unless the file has a complete newer text: the user
 * may have saved it meanwhile.
 */
const rewrite = Effect.fnUntraced(function* <E, R>(path: string, formatter: Effect.Effect<unknown, E, R>) {
  const fs = yield* FSUtil
  const read = Effect.map(fs.readFile(path), (bytes) => Buffer.from(bytes))
  const before = yield* read
  // Formatters read every file as UTF-8, and would destroy the Chinese characters of a GBK file.
  if (!isText(before)) return false
  const { mode } = yield* fs.stat(path)

  const undo = Effect.gen(function* () {
    const present = yield* Effect.orElseSucceed(read, () => undefined)
    if (present !== undefined && !isDamaged(before, present) && keepsEnding(before, present)) return
    yield* fs.writeWithDirs(path, before, { mode: mode & 0o7777 })
    if (present?.length) yield* keepCopy(path, present)
  }).pipe(Effect.orDie, Effect.uninterruptible)

  const after = yield* Effect.andThen(formatter, read).pipe(Effect.onError(() => undo))
  if (!isDamaged(before, after)) return !after.equals(before)
  yield* undo
  yield* Effect.logWarning("the formatter's result was damaged and has been dropped", { path })
  return false
})

/** Keeps what is being overwritten, because the user may have written it and not the formatter. */
const keepCopy = Effect.fnUntraced(
  function* (path: string, bytes: Buffer) {
    const copy = join(Path.toolOutput, generateID("tool"))
    yield* FSUtil.use((fs) => fs.writeWithDirs(copy, bytes, { mode: 0o600 }))
    yield* Effect.logWarning("a file got its text back after its formatter; a copy has what it held", { path, copy })
  },
  Effect.ignore({ log: "Warn" })
)

/**
 * Whether the text still has its ending. A formatter that crashes leaves only the beginning. Occurrences are counted,
 * because a table can repeat its last rows.
 */
function keepsEnding(before: Buffer, after: Buffer) {
  const withoutWhitespace = (bytes: Buffer) => bytes.toString().replace(/\s/g, "")
  const old = withoutWhitespace(before)
  const present = withoutWhitespace(after)
  const ending = old.slice(-80)
  return present.split(ending).length >= old.split(ending).length
}

const isText = (bytes: Buffer) => isUtf8(bytes) && !bytes.includes(0)

/** Whether the text is empty or has lost its characters to a wrong encoding, which no formatting style would cause. */
function isDamaged(before: Buffer, after: Buffer) {
  const old = before.toString()
  const present = after.toString()
  const loses = (sign: RegExp) => sign.test(old) && !sign.test(present)
  return (
    !isText(after) || loses(/\S/) || loses(/\p{Script=Han}/u) || (present.includes("\uFFFD") && !old.includes("\uFFFD"))
  )
}
