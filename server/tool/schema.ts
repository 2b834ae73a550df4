// Converts the schema of a tool's arguments to simple JSON Schema that every model provider accepts.

import { Record, Schema } from "effect"
import { isRecord, type JsonRecord } from "#common/json.ts"
import { dropNoise } from "#common/tool/argument-schema.ts"
import type { Tool } from "#server/tool/tool.ts"

/** Leaves out which version of JSON Schema a tool has used: that tells a model nothing. */
export function fromTool({ jsonSchema, parameters }: Pick<Tool, "jsonSchema" | "parameters">): JsonRecord {
  // A schema that the tool brings itself is passed on without normalizing. The rest pattern makes
  // a shallow copy, so the cached object keeps its keys.
  const { $schema: _, ...schema } = jsonSchema ?? fromSchema(parameters)
  return schema
}

/**
 * Keyed by the schema object itself, so an equal schema built anew is converted again. Entries
 * vanish with their schema. Callers share the result and must not change it.
 */
const convertedSchemas = new WeakMap<Schema.Constraint, JsonRecord>()

export function fromSchema(schema: Schema.Constraint): JsonRecord {
  const known = convertedSchemas.get(schema) ?? convert(schema)
  convertedSchemas.set(schema, known)
  return known
}

function convert(schema: Schema.Constraint): JsonRecord {
  const { schema: root, definitions } = Schema.toJsonSchemaDocument(schema)
  // The definitions go under $defs, where `inlineLocalReferences` looks them up.
  const document = { ...root, ...(Object.keys(definitions).length > 0 && { $defs: definitions }) }
  return dropDefinitionsIfResolved(inlineLocalReferences(normalize(document) as JsonRecord) as JsonRecord)
}

/**
 * Removes what providers reject or models misread: open objects, needless unions and limits, and null for optional
 * properties.
 */
export function normalize(value: unknown, stripNull = false): unknown {
  // `stripNull` isn't passed on, because it concerns only the property itself and not what is
  // nested in it.
  if (Array.isArray(value)) return value.map((item) => normalize(item))
  if (!isRecord(value)) return value

  const required = Array.isArray(value["required"]) ? value["required"] : []
  // Members are normalized before the node that holds them. The keys below `properties` are names
  // chosen by the tool, so that object isn't treated as a schema: a property called anyOf is no
  // union.
  const node = Record.map(value, (member, key) => {
    if (key !== "properties" || !isRecord(member)) return normalize(member)
    return Record.map(member, (property, name) => normalize(property, !required.includes(name)))
  })
  // True is the default of JSON Schema, so leaving it out changes nothing. False has a meaning and
  // stays.
  if (node["additionalProperties"] === true) delete node["additionalProperties"]
  dropNoise({ jsonSchema: node })
  // Each step returns undefined if it doesn't apply, and then the next one is tried.
  return simplifyUnion(node, stripNull) ?? flattenIntersection(node) ?? node
}

function simplifyUnion({ anyOf, ...rest }: JsonRecord, stripNull: boolean) {
  if (!Array.isArray(anyOf)) return undefined
  const branches = stripNull ? anyOf.filter((branch) => !hasType(branch, "null")) : anyOf
  // Starts again with fewer branches. For an optional property, string or null becomes a union of
  // string alone, which the last line of this function then merges into the node.
  if (branches.length < anyOf.length) return normalize({ ...rest, anyOf: branches })

  const number = branches.find((branch) => hasType(branch, "number"))
  if (number !== undefined && branches.every((branch) => branch === number || listsOnlyNonFinite(branch))) {
    // The keys beside the union come last and win, so its own title or description replaces that
    // of the branch.
    return normalize({ ...number, ...rest })
  }
  const isAnyObject = (branch: unknown) => hasType(branch, "object") && !("properties" in branch)
  const isAnyArray = (branch: unknown) => hasType(branch, "array") && !("items" in branch)
  if (branches.length === 2 && branches.some(isAnyObject) && branches.some(isAnyArray)) {
    return normalize({ type: "object", properties: {}, ...rest })
  }
  const [only] = branches
  return branches.length === 1 && isRecord(only) ? normalize({ ...only, ...rest }) : undefined
}

function flattenIntersection({ allOf, ...rest }: JsonRecord) {
  if (!Array.isArray(allOf) || !allOf.every(isRecord)) return undefined
  const keys = [...allOf, rest].flatMap(Object.keys)
  // With minimum, maximum and type all keys differ, 3 of 3, and merging loses nothing. With two
  // minimums there is 1 of 2, and the intersection stays.
  return new Set(keys).size === keys.length ? normalize(Object.assign({}, ...allOf, rest)) : undefined
}

/**
 * Matches a single type only; a list such as string and null in `type` doesn't count.
 */
export const hasType = (branch: unknown, type: string): branch is JsonRecord =>
  isRecord(branch) && branch["type"] === type

const nonFinite: readonly unknown[] = ["NaN", "Infinity", "-Infinity"]
export const listsOnlyNonFinite = (branch: unknown) =>
  isRecord(branch) && Array.isArray(branch["enum"]) && branch["enum"].every((item) => nonFinite.includes(item))

/** Replaces references by their definitions. Only a recursive reference stays. */
export function inlineLocalReferences(value: unknown, definitions?: JsonRecord, open: readonly string[] = []): unknown {
  if (Array.isArray(value)) return value.map((item) => inlineLocalReferences(item, definitions, open))
  if (!isRecord(value)) return value

  // The outermost $defs found on the way down apply to everything below.
  const known = definitions ?? (isRecord(value["$defs"]) ? value["$defs"] : undefined)
  const { $ref, ...siblings } = value
  const name = localReference($ref)
  // `open` holds the names being expanded on this path only, so a definition may be used in
  // several places but not within itself. `hasOwn` keeps inherited names such as constructor from
  // being found.
  if (name !== undefined && !open.includes(name) && known !== undefined && Object.hasOwn(known, name)) {
    // The schema true accepts everything, as an empty object does, but only an object can take the
    // keys beside the reference.
    const definition = known[name] === true ? {} : known[name]
    if (isRecord(definition)) return inlineLocalReferences({ ...definition, ...siblings }, known, [...open, name])
  }
  return Record.map(value, (member) => inlineLocalReferences(member, known, open))
}

function dropDefinitionsIfResolved(schema: JsonRecord): JsonRecord {
  const { $defs: _, definitions: __, ...rest } = schema
  // References between definitions don't count here. If one is left elsewhere, all definitions
  // stay, because it still needs its target.
  return hasLocalReference(rest) ? schema : rest
}

function hasLocalReference(value: unknown): boolean {
  if (Array.isArray(value)) return value.some(hasLocalReference)
  return (
    isRecord(value) && (localReference(value["$ref"]) !== undefined || Object.values(value).some(hasLocalReference))
  )
}

/**
 * Returns the name, for example "Item" for "#/$defs/Item", and undefined for any other kind of
 * reference.
 */
const localReference = (reference: unknown) =>
  typeof reference === "string" ? /^#\/(?:\$defs|definitions)\/(.*)$/s.exec(reference)?.[1] : undefined
