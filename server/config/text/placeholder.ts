// Fills the placeholders {env:NAME} and {file:PATH} in a configuration text.

import { Effect } from "effect"
import { parseJson } from "#common/json.ts"
import { ConfigInvalidError } from "#server/config/error.ts"
import { resolveSettingPath } from "#server/config/paths.ts"
import { readSettingsText } from "#server/config/text/settings-text.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"

/** A text with filled placeholders, and the original. Only the original may be shown, since it contains no secrets. */
export interface ConfigText {
  readonly text: string
  readonly written: string
  /** Converts an offset in `text` to one in `written`. */
  readonly writtenOffset: (offset: number) => number
  readonly filled: readonly FilledString[]
}

/** A string that contained placeholders. */
export interface FilledString {
  /** Its offset in the filled text. */
  readonly offset: number
  readonly written: string
  readonly value: string
  /** Its variables that are not set. */
  readonly unset: readonly string[]
}

export interface ConfigSource {
  /** The name of the source in error messages. */
  readonly path: string
  /** The folder for relative file names. */
  readonly directory: string
  /** Variables that override those of the process. */
  readonly env?: Readonly<Record<string, string>>
  /**
   * The text comes from another computer, which could send values anywhere. So it gets only the variables in `env`, and
   * no files.
   */
  readonly isRemote?: boolean
  /** The user hasn't agreed to these settings, so their placeholders are not filled. */
  readonly isHeld?: boolean
}

/** Matches strings, comments, and placeholders outside of both. */
const piecePattern = /"(?:\\.|[^"\\\n])*"|\/\/.*|\/\*[^]*?\*\/|\{(?:env|file):[^}]+\}/g
const variablePattern = /\{env:([^}]+)\}/g

export const substitute = Effect.fn("Config.substitute")(function* (written: string, source: ConfigSource) {
  const { text, replacements } = yield* replaceEach(written, piecePattern, ([piece]) => fillPiece(piece, source))
  const writtenOffset = (offset: number) => {
    const last = replacements.findLast(({ start }) => start <= offset)
    if (last === undefined) return offset
    return offset < last.end ? last.writtenStart : last.writtenEnd + offset - last.end
  }
  const filled = replacements.flatMap(({ start, end, writtenStart, writtenEnd }): readonly FilledString[] => {
    const piece = written.slice(writtenStart, writtenEnd)
    const value = piece === text.slice(start, end) ? undefined : parseJson(text.slice(start, end))
    if (typeof value !== "string") return []
    const names = Array.from(piece.matchAll(variablePattern), ([, name = ""]) => name)
    const unset = names.filter((name) => readVariable(name, source) === undefined)
    return [{ offset: start, written: String(parseJson(piece) ?? piece), value, unset }]
  })
  return { text, written, writtenOffset, filled } satisfies ConfigText
})

function fillPiece(piece: string, source: ConfigSource) {
  if (piece.startsWith("/")) return Effect.succeed(piece)
  if (source.isHeld) return Effect.succeed(piece.startsWith('"') ? piece : JSON.stringify(piece))
  if (piece.startsWith("{file:")) {
    // The user may have agreed to this one setting, so the file must not be able to add others.
    return Effect.map(fillPlaceholders(piece, source), (text) => JSON.stringify(text).slice(1, -1))
  }
  if (!piece.startsWith('"')) return fillPlaceholders(piece, source)
  const value = parseJson(piece)
  // The parser will report the invalid string later.
  return typeof value !== "string"
    ? Effect.succeed(piece)
    : Effect.map(fillPlaceholders(value, source), (text) => JSON.stringify(text))
}

const fillPlaceholders = Effect.fnUntraced(function* (written: string, source: ConfigSource) {
  const text = fillVariables(written, source)
  if (source.isRemote) return text
  return (yield* replaceEach(text, /\{file:([^}]+)\}/g, ([token, name = ""]) => readReference(token, name, source)))
    .text
})

type Environment = Pick<ConfigSource, "env" | "isRemote">

export const fillVariables = (text: string, environment: Environment) =>
  text.replace(variablePattern, (_, name: string) => readVariable(name, environment) ?? "")

const readVariable = (name: string, { env = {}, isRemote }: Environment) =>
  [env, ...(isRemote ? [] : [process.env])].find((variables) => Object.hasOwn(variables, name))?.[name]

const readReference = Effect.fnUntraced(function* (token: string, name: string, source: ConfigSource) {
  const fs = yield* FSUtil
  const file = resolveSettingPath(source.directory, name)
  const content = yield* Effect.catch(readSettingsText(fs, file), (cause) => {
    const message = `bad file reference: "${token}"${cause.reason._tag === "NotFound" ? ` ${file} does not exist` : ""}`
    return Effect.fail(new ConfigInvalidError({ path: source.path, message }, { cause }))
  })
  return content.trim()
})

interface Replacement {
  readonly start: number
  readonly end: number
  readonly writtenStart: number
  readonly writtenEnd: number
}

/** Replaces every match that contains a placeholder, and returns the offsets of the replacements. */
const replaceEach = Effect.fnUntraced(function* <E, R>(
  written: string,
  pattern: RegExp,
  replacement: (match: RegExpExecArray) => Effect.Effect<string, E, R>
) {
  const replacements: Replacement[] = []
  let text = ""
  let writtenEnd = 0
  for (const match of written.matchAll(pattern)) {
    if (!/\{(env|file):/.test(match[0])) continue
    text += written.slice(writtenEnd, match.index)
    const start = text.length
    text += yield* replacement(match)
    writtenEnd = match.index + match[0].length
    replacements.push({ start, end: text.length, writtenStart: match.index, writtenEnd })
  }
  return { text: text + written.slice(writtenEnd), replacements }
})
