// Placeholders in a configuration text: {env:NAME} and {file:PATH}.

import { resolve } from "node:path"
import { Effect } from "effect"
import { parseJson } from "#common/json.ts"
import { ConfigInvalidError } from "#server/config/error.ts"
import { FSUtil } from "#server/runtime/file-util.ts"
import { Path } from "#server/runtime/global.ts"

/** A text with its placeholders filled in, and as it was written: only that one may be shown, for it holds no secret. */
export interface ConfigText {
  readonly text: string
  readonly written: string
  /** Where a place of `text` stands in `written`. */
  readonly writtenOffset: (offset: number) => number
}

export interface ConfigSource {
  /** What reports call it. */
  readonly path: string
  /** Where relative file names start. */
  readonly directory: string
}

/** Strings, comments, and placeholders that stand outside of both. */
const pieces = /"(?:\\.|[^"\\\n])*"|\/\/.*|\/\*[^]*?\*\/|\{(?:env|file):[^}]+\}/g

export const substitute = Effect.fn("Config.substitute")(function* (written: string, source: ConfigSource) {
  const { text, replaced } = yield* replaceEach(written, pieces, ([piece]) => fillPiece(piece, source))
  const writtenOffset = (offset: number) => {
    const last = replaced.findLast(({ start }) => start <= offset)
    if (last === undefined) return offset
    return offset < last.end ? last.writtenStart : last.writtenEnd + offset - last.end
  }
  return { text, written, writtenOffset } satisfies ConfigText
})

const fillPiece = (piece: string, source: ConfigSource) => {
  if (piece.startsWith("/") || !/\{(env|file):/.test(piece)) return Effect.succeed(piece)
  if (!piece.startsWith('"')) return fill(piece, source)
  const value = parseJson(piece)
  // Of a string that is no JSON, whoever parses the text will say where it goes wrong.
  return typeof value !== "string"
    ? Effect.succeed(piece)
    : Effect.map(fill(value, source), (text) => JSON.stringify(text))
}

const fill = (text: string, source: ConfigSource) =>
  Effect.map(
    replaceEach(
      text.replace(/\{env:([^}]+)\}/g, (_, name) => process.env[name] ?? ""),
      /\{file:([^}]+)\}/g,
      ([token, name = ""]) => readReference(token, name, source)
    ),
    ({ text }) => text
  )

const readReference = Effect.fnUntraced(function* (token: string, name: string, { path, directory }: ConfigSource) {
  const fs = yield* FSUtil
  const file = name.startsWith("~/") ? Path.home + name.slice(1) : resolve(directory, name)
  const bad = (reason: string, options?: ErrorOptions) =>
    new ConfigInvalidError({ path, message: `bad file reference: "${token}"${reason}` }, options)
  const content = yield* Effect.mapError(fs.readFileStringSafe(file), (cause) => bad("", { cause }))
  return content === undefined ? yield* Effect.fail(bad(` ${file} does not exist`)) : content.trim()
})

interface Replaced {
  readonly start: number
  readonly end: number
  readonly writtenStart: number
  readonly writtenEnd: number
}

/** Replaces every match, one after the other, and tells what went where. */
const replaceEach = Effect.fnUntraced(function* <E, R>(
  written: string,
  pattern: RegExp,
  replacement: (match: RegExpExecArray) => Effect.Effect<string, E, R>
) {
  const replaced: Array<Replaced> = []
  let text = ""
  let writtenEnd = 0
  for (const match of written.matchAll(pattern)) {
    text += written.slice(writtenEnd, match.index)
    const start = text.length
    text += yield* replacement(match)
    writtenEnd = match.index + match[0].length
    replaced.push({ start, end: text.length, writtenStart: match.index, writtenEnd })
  }
  return { text: text + written.slice(writtenEnd), replaced }
})
