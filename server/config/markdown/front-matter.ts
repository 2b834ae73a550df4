// Parses Markdown files that begin with settings in YAML between two lines of "---".

import { Effect, Schema } from "effect"
import { isRecord, type JsonRecord } from "#common/json.ts"
import { ConfigFrontmatterError } from "#server/config/error.ts"
import { readSettingsText } from "#server/config/text/settings-text.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"

interface Markdown {
  readonly data: JsonRecord
  readonly content: string
}

/** The parser takes a second for 100 kB, and a minute for 1 MB. */
const maxSettingsLength = 32 * 1024

class YamlError extends Schema.TaggedError<YamlError>()("YamlError", { message: Schema.String }) {}

export const readFrontmatterFile = Effect.fnUntraced(function* (path: string) {
  const fs = yield* FSUtil
  const text = yield* readSettingsText(fs, path)
  return yield* Effect.mapError(parseFrontmatter(text), (cause) => {
    const message = `${path}: Failed to parse YAML frontmatter: ${cause.message}`
    return new ConfigFrontmatterError({ path, message }, { cause })
  })
})

export const parseFrontmatter = Effect.fnUntraced(function* (text: string): Effect.fn.Return<Markdown, YamlError> {
  if (!/^---[ \t]*\r?\n/.test(text)) return { data: {}, content: text }
  const [head, block = ""] = /^---[^\n]*\n((?:[^\n]*\n)*?)---[^\n]*\n?/.exec(text) ?? []
  if (head === undefined) return yield* new YamlError({ message: 'the closing line "---" is missing' })
  if (block.length > maxSettingsLength) return yield* new YamlError({ message: "the settings are too long" })
  const yaml = yield* Effect.promise(() => import("yaml"))
  const parse = (settings: string) =>
    Effect.try({
      // The "pretty" errors of the parser quote the file, which may contain a key.
      try: (): unknown => yaml.parse(settings, { logLevel: "error", prettyErrors: false }) ?? {},
      catch: (error) => new YamlError({ message: errorMessage(error) })
    })
  const withLiteralBlocks = Effect.map(
    Effect.forEach(block.split(/\r?\n(?!\s)/), (entry) =>
      Effect.match(parse(entry), { onSuccess: () => entry, onFailure: () => toLiteralBlock(entry) })
    ),
    (entries) => entries.join("\n")
  )
  const data = yield* Effect.catch(parse(block), () => Effect.flatMap(withLiteralBlocks, parse))
  if (!isRecord(data)) return yield* new YamlError({ message: "the settings are no mapping" })
  // Keys without a value, as in templates, are ignored.
  const members = Object.entries(data).filter(([, value]) => value !== null)
  return { data: Object.fromEntries(members), content: text.slice(head.length) }
})

/** Users write "description: Use when: asked" or "argument-hint: [file] [style]", which is invalid YAML. */
function toLiteralBlock(entry: string) {
  const [, key, written = ""] = /^([A-Za-z_][\w-]*)\s*:([^]*)$/.exec(entry) ?? []
  const value = written.trim()
  return key === undefined || value === "" || /^["']/.test(value) ? entry : `${key}: |-\n  ${value}`
}
