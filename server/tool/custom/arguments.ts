// Converts the arguments of a plugin's tool, which are declared with zod or as plain JSON Schema.

import { Effect, Predicate, Record, Schema } from "effect"
import type { z } from "zod"
import { isRecord, type JsonRecord } from "#common/json.ts"
import { dropNoise } from "#common/tool/argument-schema.ts"
import type { ToolParameters } from "#server/tool/tool.ts"

interface Arguments {
  readonly parameters: ToolParameters
  readonly jsonSchema: JsonRecord
}

/** Imports zod only for a tool that uses it. */
export const argumentsOf = Effect.fnUntraced(function* (args: JsonRecord): Effect.fn.Return<Arguments> {
  const values = Object.values(args)
  if (values.length === 0) return { parameters: Schema.Record(Schema.String, Schema.Unknown), jsonSchema: noArguments }
  if (!values.every(isZod)) return { parameters: Schema.Unknown, jsonSchema: legacyJsonSchema(args) }
  const { z } = yield* Effect.promise(() => import("zod"))
  const object = z.object(args as z.ZodRawShape)
  return {
    parameters: Schema.Unknown.check(Schema.makeFilter((value) => object.safeParse(value).success)),
    jsonSchema: yield* pluginArgsJsonSchema(object)
  }
})

/** Converts the parameters that a plugin's hook has set: plugins write zod or JSON Schema, not Effect's schemas. */
export const convertParameters = Effect.fnUntraced(function* (
  parameters: unknown
): Effect.fn.Return<Partial<Arguments>> {
  if (Schema.isSchema(parameters)) return { parameters: parameters as ToolParameters }
  if (isZod(parameters)) return { jsonSchema: yield* pluginArgsJsonSchema(parameters) }
  return isRecord(parameters) ? { jsonSchema: parameters } : {}
})

const noArguments = { type: "object", properties: {} }

const isZod = (value: unknown): value is z.ZodType => Predicate.hasProperty(value, "_zod")

function legacyJsonSchema(args: JsonRecord): JsonRecord {
  const properties = Record.filter(args, (value) => typeof value === "boolean" || isRecord(value))
  return { type: "object", properties, required: Object.keys(properties) }
}

/** Describes the input of the schema, before zod transforms it. */
const pluginArgsJsonSchema = Effect.fnUntraced(function* (schema: z.ZodType) {
  const { z } = yield* Effect.promise(() => import("zod"))
  const metadata = z.registry<JsonRecord>()
  for (const [node, entry] of metadataIn(schema, new Set())) metadata.add(node, entry)
  const converted = withoutBooleanBounds(z.toJSONSchema(schema, { io: "input", metadata, override: dropNoise }))
  if (!isRecord(converted)) return yield* Effect.die(new Error("plugin tool schema produced a non-object JSON Schema"))
  const { $defs, ...rest } = converted
  if (!isRecord($defs)) return rest
  // `$defs` is renamed to `definitions`, so the references to it have to change as well.
  const renamed = JSON.stringify({ ...rest, definitions: $defs }).replaceAll(
    '"$ref":"#/$defs/',
    '"$ref":"#/definitions/'
  )
  return JSON.parse(renamed) as JsonRecord
})

/** Collects descriptions from the schema itself, because a plugin's own copy of zod has a registry of its own. */
function* metadataIn(value: unknown, seen: Set<object>): Generator<readonly [z.ZodType, JsonRecord]> {
  if (typeof value !== "object" || value === null || seen.has(value)) return
  seen.add(value)
  if (!isZod(value)) {
    for (const member of Object.values(value)) yield* metadataIn(member, seen)
    return
  }
  const { description } = value
  const entry = { ...value.meta?.(), ...(typeof description === "string" && { description }) }
  if (Object.keys(entry).length > 0) yield [value, entry]
  yield* metadataIn(value._zod.def, seen)
}

/** Removes boolean `exclusiveMinimum` and `exclusiveMaximum` (JSON Schema draft 4), which providers reject. */
function withoutBooleanBounds(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutBooleanBounds)
  if (!isRecord(value)) return value
  const members = Record.filter(
    value,
    (member, key) => typeof member !== "boolean" || !/^exclusiveM(in|ax)imum$/.test(key)
  )
  return Record.map(members, withoutBooleanBounds)
}
