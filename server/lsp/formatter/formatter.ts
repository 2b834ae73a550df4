// After the agent has written a file, the project's own formatter gives it the project's style.

import { extname } from "node:path"
import { Clock, Context, Effect, Fiber, FiberSet, Layer } from "effect"
import type { ConfigInfo } from "#common/config/config.ts"
import type { FormatterStatus } from "#common/lsp.ts"
import { Config } from "#server/config/config.ts"
import { Npm } from "#server/config/npm/npm.ts"
import { makeGate, signsOfCommand } from "#server/lsp/brought.ts"
import { catalog, type Formatter, type FormatterContext } from "#server/lsp/formatter/catalog.ts"
import { rewrite } from "#server/lsp/formatter/rewrite.ts"
import { probe, runProgram } from "#server/lsp/program.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { containsPath, currentInstance, perInstance } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { RuntimeFlags } from "#server/runtime/runtime-flags.ts"

export class Formatters extends Context.Service<
  Formatters,
  {
    readonly init: () => Effect.Effect<void>
    readonly status: () => Effect.Effect<readonly FormatterStatus[]>
    /** Runs the formatter of the file's kind; tells whether the file was rewritten. One that fails costs no text. */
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
      const once = yield* makeOnce
      const context: FormatterContext = {
        fs,
        experimentalOxfmt,
        findUp: (...targets) => fs.up({ targets, start: directory, stop: worktree }),
        published: (name) => once(name, npm.which(name)),
        output: (command) =>
          once(
            command.join("\0"),
            Effect.map(probe(command), (output) => output?.stdout)
          )
      }
      const formatters = configured((yield* config.get()).formatter)
      const mayServe = yield* makeGate("formatter", formatters.map(asProgram))
      return { context, formatters, mayServe }
    })
  )

  const commandOf = ({ name, enabled }: Formatter, context: FormatterContext) =>
    Effect.catch(enabled(context), warn("formatter unavailable", { name }))

  const file = Effect.fn("Formatters.file")(function* (path: string) {
    const { context, formatters, mayServe } = yield* state
    const instance = yield* currentInstance
    if (!containsPath(path, instance)) return false
    for (const formatter of formatters) {
      // Nobody waits for the download of one that must not run.
      if (!formatter.extensions.includes(extname(path)) || !(yield* mayServe(asProgram(formatter), path))) continue
      const command = yield* commandOf(formatter, context)
      if (command === false) continue
      const { name, environment: env } = formatter
      const filled = command.map((word) => word.replaceAll("$FILE", () => path))
      return yield* rewrite(path, runProgram(filled, { cwd: instance.directory, env, timeout: timeoutMs })).pipe(
        Effect.catch(warn("formatter failed", { name, path })),
        Effect.provideService(FSUtil, fs)
      )
    }
    return false
  })

  const status = Effect.fn("Formatters.status")(function* () {
    const { context, formatters, mayServe } = yield* state
    const describe = Effect.fnUntraced(function* (formatter: Formatter) {
      const { name, extensions } = formatter
      const enabled = (yield* mayServe(asProgram(formatter))) && (yield* commandOf(formatter, context)) !== false
      return { name, extensions, enabled }
    })
    return yield* Effect.forEach(formatters, describe, { concurrency: "unbounded" })
  })

  return Formatters.of({ init: () => Effect.asVoid(state), status, file })
}

/**
 * What takes a download or a process is found out once. Its time limit is spent once too: a download that has stalled
 * goes on in the background, and does not hold every write.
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

const warn = (message: string, about: object) => (error: unknown) =>
  Effect.as(Effect.logWarning(message, { ...about, error: errorMessage(error) }), false as const)

/** Those that the user has named come first. With a command of hers, a formatter applies whatever the project holds. */
function configured(setting: ConfigInfo["formatter"]): readonly Formatter[] {
  if (!setting) return []
  const entries = setting === true ? {} : setting
  const named = Object.entries(entries).flatMap(([name, { disabled, command, environment, extensions }]) => {
    if (disabled === true) return []
    const builtin = catalog.find((formatter) => formatter.name === name)
    const enabled = command?.length ? () => Effect.succeed(command) : builtin?.enabled
    const never = () => Effect.succeed(false as const)
    const signs = [...(builtin?.signs ?? []), ...signsOfCommand(command ?? [])]
    return [
      { name, environment, extensions: extensions ?? builtin?.extensions ?? [], enabled: enabled ?? never, signs }
    ]
  })
  return [...named, ...catalog.filter(({ name }) => !Object.hasOwn(entries, name))]
}
