// Simplifies JSON schemas for client generators.

import { isRecord } from "#common/json.ts"

export interface JsonSchema {
  [keyword: string]: unknown
  $ref?: string
  type?: string
  allOf?: JsonSchema[]
  anyOf?: JsonSchema[]
  oneOf?: JsonSchema[]
  items?: JsonSchema | boolean
  properties?: Record<string, JsonSchema>
  additionalProperties?: JsonSchema | boolean
}

export const reference = (name: string) => ({ $ref: `#/components/schemas/${name}` })

/** Allows null for fields in which it has a meaning. */
export function allowNull({ properties = {} }: JsonSchema, ...names: readonly string[]) {
  for (const name of names) {
    if (properties[name] !== undefined) properties[name] = { anyOf: [properties[name], { type: "null" }] }
  }
}

/** Returns a copy without null, which Effect adds to optional fields. */
export function withoutNull(schema: JsonSchema): JsonSchema {
  const { allOf, ...rest } = schema
  if (allOf?.length === 1) return withoutNull({ ...rest, ...allOf[0] })
  if (isEmptyRecord(schema)) return { type: "object", properties: {} }

  const stripped = { ...schema }
  const union = schema.anyOf === undefined ? "oneOf" : "anyOf"
  if (schema[union] !== undefined) {
    const [first, ...others] = alternatives(schema).filter(({ type }) => type !== "null")
    if (first !== undefined && others.length === 0) return withoutNull(first)
    if (first !== undefined) stripped[union] = [first, ...others].map(withoutNull)
  }
  if (allOf !== undefined) {
    if (schema.type !== undefined) return withoutNull(Object.assign(rest, ...allOf.map(withoutNull)))
    stripped.allOf = allOf.map(withoutNull)
  }

  const { items, properties, additionalProperties } = schema
  if (items !== undefined) delete stripped["prefixItems"]
  if (typeof items === "object") stripped.items = withoutNull(items)
  if (typeof additionalProperties === "object") stripped.additionalProperties = withoutNull(additionalProperties)
  if (properties !== undefined) {
    stripped.properties = Object.fromEntries(
      Object.entries(properties).map(([name, value]) => [name, withoutNull(value)])
    )
  }
  return stripped
}

/** Effect encodes a record without fields as "anything but null". */
const isEmptyRecord = ({ not, type }: JsonSchema) => type === undefined && isRecord(not) && not["type"] === "null"

/** Returns the members of a union, including those of nested unions. */
export const alternatives = (schema: JsonSchema): JsonSchema[] =>
  (schema.anyOf ?? schema.oneOf)?.flatMap(alternatives) ?? [schema]

/** Returns a text that is equal for schemas that differ only in descriptions and the order of keys. */
export const stableForm = (schema: JsonSchema) =>
  JSON.stringify(schema, (key, value: unknown) => {
    // A field named "description" has an object as its schema, and is kept.
    if (key === "description" && typeof value === "string") return undefined
    if (!isRecord(value)) return value
    if (typeof value["$ref"] === "string") return { $ref: value["$ref"] }
    return Object.fromEntries(Object.entries(value).toSorted(([a], [b]) => (a < b ? -1 : 1)))
  })

/** Finds all references to components, at any depth. */
export function referencesIn(value: unknown): { $ref: string }[] {
  if (typeof value !== "object" || value === null) return []
  const nested = Object.values(value).flatMap(referencesIn)
  return "$ref" in value && typeof value.$ref === "string" ? [value as { $ref: string }, ...nested] : nested
}
