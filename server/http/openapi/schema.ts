// JSON schemas in the plain form that generators of clients can read.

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

/** For fields whose null says something, unlike that of most others. */
export function allowNull({ properties = {} }: JsonSchema, ...names: readonly string[]) {
  for (const name of names) {
    if (properties[name] !== undefined) properties[name] = { anyOf: [properties[name], { type: "null" }] }
  }
}

/** A copy in which optional fields are plain, and nothing is null. */
export function strip(schema: JsonSchema): JsonSchema {
  const { allOf, ...own } = schema
  if (allOf?.length === 1) return strip({ ...own, ...allOf[0] })
  if (isEmptyRecord(schema)) return { type: "object", properties: {} }

  const stripped = { ...schema }
  const union = schema.anyOf === undefined ? "oneOf" : "anyOf"
  if (schema[union] !== undefined) {
    const [first, ...others] = alternatives(schema).filter(({ type }) => type !== "null")
    if (first !== undefined && others.length === 0) return strip(first)
    if (first !== undefined) stripped[union] = [first, ...others].map(strip)
  }
  if (allOf !== undefined) {
    if (schema.type !== undefined) return strip(Object.assign(own, ...allOf.map(strip)))
    stripped.allOf = allOf.map(strip)
  }

  const { items, properties, additionalProperties } = schema
  if (items !== undefined) delete stripped["prefixItems"]
  if (typeof items === "object") stripped.items = strip(items)
  if (typeof additionalProperties === "object") stripped.additionalProperties = strip(additionalProperties)
  if (properties !== undefined) {
    stripped.properties = Object.fromEntries(Object.entries(properties).map(([name, value]) => [name, strip(value)]))
  }
  return stripped
}

/** Effect writes a record without fields as "anything but null". */
const isEmptyRecord = ({ not, type }: JsonSchema) => type === undefined && isRecord(not) && not["type"] === "null"

/** The members of a union, and of the unions within it. */
export const alternatives = (schema: JsonSchema): JsonSchema[] =>
  (schema.anyOf ?? schema.oneOf)?.flatMap(alternatives) ?? [schema]

/** The same text for schemas that differ only in their descriptions and in the order of their keys. */
export const stableForm = (schema: JsonSchema) =>
  JSON.stringify(schema, (key, value: unknown) => {
    // A field that is itself called "description" has a schema here, and counts.
    if (key === "description" && typeof value === "string") return undefined
    if (!isRecord(value)) return value
    if (typeof value["$ref"] === "string") return { $ref: value["$ref"] }
    return Object.fromEntries(Object.entries(value).toSorted(([a], [b]) => (a < b ? -1 : 1)))
  })

/** Every object that points to a component, at any depth. */
export function referencesIn(value: unknown): { $ref: string }[] {
  if (typeof value !== "object" || value === null) return []
  const below = Object.values(value).flatMap(referencesIn)
  return "$ref" in value && typeof value.$ref === "string" ? [value as { $ref: string }, ...below] : below
}
