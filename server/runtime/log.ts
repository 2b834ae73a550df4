// The server's log. Each run writes its own file, with one line of key=value pairs per entry.

import { createWriteStream, type WriteStream } from "node:fs"
import { readdir, rm, stat } from "node:fs/promises"
import { join } from "node:path"
import { Array as Arr, Cause, Effect, Formatter, Layer, Logger, References } from "effect"
import { errorMessage } from "#server/runtime/error/text.ts"
import { Flag } from "#server/runtime/flag.ts"
import { Path } from "#server/runtime/global.ts"

/** The values of "--log-level". */
export const logLevels = { debug: "Debug", info: "Info", warn: "Warn", error: "Error" } as const

export interface LogOptions {
  readonly level: keyof typeof logLevels
  /** Writes every line to standard error too. */
  readonly print: boolean
}

let options: LogOptions = { level: "info", print: false }

/** Applies to runtimes that are built after this call. */
export const configureLog = (chosen: LogOptions) => void (options = chosen)

/** Logs, and exports to an OpenTelemetry collector if one is configured. */
export const observability = Layer.suspend(() => Layer.provideMerge(Layer.unwrap(tracing), logging(options)))

const tracing = Effect.promise(async (): Promise<Layer.Layer<never>> => {
  const { OTEL_EXPORTER_OTLP_ENDPOINT: endpoint, OTEL_EXPORTER_OTLP_HEADERS: headers } = Flag
  // Errors still contain the names of spans in their stack.
  if (!endpoint) return Layer.succeed(References.TracerEnabled, false)
  return (await import("#server/runtime/telemetry.ts")).telemetry(endpoint, headers)
})

/** Writes lines in the background, so that logging never waits for the disk or terminal. */
export const logging = ({ level, print }: LogOptions): Layer.Layer<never> =>
  Layer.mergeAll(
    Layer.succeed(References.MinimumLogLevel, logLevels[level]),
    Logger.layer(print ? [fileLogger, terminalLogger] : [fileLogger])
  )

const keptMs = 14 * 24 * 60 * 60 * 1000

const fileLogger = Effect.gen(function* () {
  const name = `${new Date().toISOString().replaceAll(":", "")}-${process.pid}.log`
  yield* Effect.forkScoped(Effect.ignore(removeOldFiles))
  return yield* makeStreamLogger(() => createWriteStream(join(Path.log, name), { flags: "a", mode: 0o600 }))
})

const terminalLogger = Effect.suspend(() => makeStreamLogger(() => createWriteStream("", { fd: 2, autoClose: false })))

const removeOldFiles = Effect.tryPromise(async () => {
  for (const name of await readdir(Path.log)) {
    const file = join(Path.log, name)
    if (name.endsWith(".log") && (await stat(file)).mtimeMs < Date.now() - keptMs) await rm(file, { force: true })
  }
})

const makeStreamLogger = (open: () => WriteStream) =>
  Effect.acquireRelease(
    Effect.sync(() => open().on("error", ({ message }) => console.error(`The log cannot be written: ${message}`))),
    (stream) => Effect.callback<void>((resume) => void stream.end(() => resume(Effect.void)))
  ).pipe(Effect.map((stream) => Logger.map(lineLogger, (line) => void stream.write(line))))

const runID = crypto.randomUUID().slice(0, 8)

const lineLogger = Logger.make<unknown, string>(({ message, logLevel, cause, fiber, date }) => {
  const pairs: (readonly [key: string, value: unknown])[] = [
    ["timestamp", date.toISOString()],
    ["level", logLevel.toUpperCase()],
    ["run", runID],
    ...Arr.ensure(message).flatMap((item) => (isPlain(item) ? fieldsOf(item) : [["message", item] as const])),
    ...(cause.reasons.length > 0 ? [["cause", cause] as const] : []),
    ...fiber.getRef(References.CurrentLogSpans).map(([label, start]) => [label, date.getTime() - start] as const),
    ...Object.entries(fiber.getRef(References.CurrentLogAnnotations))
  ]
  return `${pairs.map(([key, value]) => `${quote(key)}=${quote(textOf(value))}`).join(" ")}\n`
})

const isPlain = (value: unknown): value is object =>
  typeof value === "object" && value !== null && Object.getPrototypeOf(value) === Object.prototype

const fieldsOf = (record: object, prefix = ""): readonly (readonly [string, unknown])[] =>
  Object.entries(record).flatMap(([key, value]) =>
    isPlain(value) ? fieldsOf(value, `${prefix}${key}.`) : [[prefix + key, value] as const]
  )

function textOf(value: unknown): string {
  if (typeof value !== "object" || value === null) return String(value)
  if (Cause.isCause(value)) return Cause.pretty(value)
  if (!Array.isArray(value)) return errorMessage(value)
  return value.some(isPlain) ? Formatter.formatJson(value) : value.map(textOf).join(",")
}

/** Quotes texts with spaces, quotes or line breaks, so that an entry is always one line. */
const quote = (text: string) => (/^[^\s"=\p{C}]+$/u.test(text) ? text : JSON.stringify(text))
