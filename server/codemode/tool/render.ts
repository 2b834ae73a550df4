// Converts JSON Schemas to TypeScript types, which tell the model how to call a tool.

import { isRecord, type JsonRecord } from "#common/json.ts"
import { hasType, listsOnlyNonFinite } from "#server/tool/schema.ts"

/**
 * Depth grows by one for each nested schema, including members of unions, but not when a reference
 * is replaced by its definition. Anything below depth 10 becomes unknown.
 */
const MAX_DEPTH = 10
const MAX_NODES = 2000

interface Rendering {
  /** Keys are the names that references use. */
  readonly definitions: JsonRecord
  /** Uses several lines, with comments. */
  readonly pretty: boolean
  /** Limits the output. Otherwise, types that all refer to each other would be written in every combination. */
  readonly counter?: { nodes: number }
}

/** Returns "unknown" for what can't be expressed as a type. */
export const renderSchema = (schema: unknown, rendering: Rendering, depth = 0, expanding = new Set<string>()): string =>
  alternatives(schema, { counter: { nodes: 0 }, ...rendering }, depth, expanding).join(" | ")

/** Returns the members of the union type for a schema. Most schemas have only one. */
function alternatives(
  schema: unknown,
  { definitions: outer, pretty, counter = { nodes: 0 } }: Rendering,
  depth: number,
  expanding: ReadonlySet<string>
): readonly string[] {
  // The order matters: schemas that are too deep or aren't objects don't use up the count. The
  // counter is one shared object, so the limit holds for the whole output and not for each branch.
  if (depth > MAX_DEPTH || !isRecord(schema) || counter.nodes++ > MAX_NODES) return unknownType
  // Definitions of an inner schema replace outer ones of the same name, for this schema and
  // everything inside it.
  const rendering = { pretty, counter, definitions: { ...outer, ...definitionsOf(schema) } }
  const alternativesOf = (inner: unknown) => alternatives(inner, rendering, depth + 1, expanding)

  const { $ref, ...besideRef } = schema
  if (typeof $ref === "string" && $ref !== "") {
    const name = definitionName($ref)
    // A name that is already being expanded would never end, so it becomes unknown. Own members
    // only, because a reference could also name "constructor".
    if (name === undefined || !Object.hasOwn(rendering.definitions, name) || expanding.has(name)) return unknownType
    // The set is copied, so a name is blocked only inside its own expansion. Two properties next
    // to each other can both expand the same definition.
    const referenced = alternatives(rendering.definitions[name], rendering, depth, new Set(expanding).add(name))
    // Keywords beside the reference also apply. If only $defs is left there, it renders as
    // unknown, and intersection drops it.
    return intersection([referenced, alternativesOf(besideRef)])
  }

  // Checks for the key and not the value, because null, false and 0 are valid constants.
  if ("const" in schema) return [literal(schema["const"])]
  const values = nonEmptyArray(schema["enum"])
  if (values) return values.map(literal)

  const { anyOf, oneOf, ...besideUnion } = schema
  // Empty lists count as absent, and oneOf is used only if anyOf has no options.
  const options = nonEmptyArray(anyOf) ?? nonEmptyArray(oneOf)
  if (options) {
    const isNumber = (option: unknown) => hasType(option, "number")
    // Handles a number written as a union with strings such as "NaN", for example `{ anyOf: [{
    // type: "number" }, { type: "string", enum: ["NaN"] }] }`. The script only needs to see
    // `number`.
    if (options.some(isNumber) && options.every((option) => isNumber(option) || listsOnlyNonFinite(option))) {
      return ["number"]
    }
    // Some libraries convert a schema for "any object" to this.
    const [first, second] = options
    const isAnyObject = hasType(first, "object") && !("properties" in first)
    if (options.length === 2 && isAnyObject && hasType(second, "array") && !("items" in second)) return ["{}"]
    const rendered = options.map(alternativesOf)
    // One unknown option makes the whole union unknown, since a union with unknown accepts any
    // value.
    return rendered.some(isUnknown) ? unknownType : intersection([rendered.flat(), alternativesOf(besideUnion)])
  }

  const { allOf, ...besideAll } = schema
  const parts = nonEmptyArray(allOf)
  if (parts) {
    // This check must come before intersection, which leaves out unknown members. Otherwise, a
    // part that can't be resolved would vanish, and the type would look complete without it.
    if (parts.some((member) => hasUnresolvedRef(member, rendering.definitions))) return unknownType
    return intersection([besideAll, ...parts].map(alternativesOf))
  }

  const { type } = schema
  // Renders the same schema once for each type, so `["string", "null"]` gives two members of the
  // union.
  if (Array.isArray(type)) return type.flatMap((single) => alternativesOf({ ...schema, type: single }))
  if (type === "string" || type === "boolean" || type === "null") return [type]
  if (type === "number" || type === "integer") return ["number"]
  // Without `items`, the inner schema is undefined, which gives `Array<unknown>`.
  if (type === "array") return [`Array<${alternativesOf(schema["items"]).join(" | ")}>`]
  if (type === "object" || isRecord(schema["properties"])) {
    return [objectType(schema, (inner) => alternativesOf(inner).join(" | "), pretty ? depth : undefined)]
  }
  return unknownType
}

const nonEmptyArray = (value: unknown): readonly unknown[] | undefined =>
  Array.isArray(value) && value.length > 0 ? value : undefined

const unknownType: readonly string[] = ["unknown"]
const isUnknown = ([only, ...others]: readonly string[]) => only === "unknown" && others.length === 0

/**
 * Leaves out unknown members, because they add no restriction. A single remaining member keeps its
 * alternatives separate for the caller. Several are joined into one text, with unions in
 * parentheses: string or number together with an object gives `(string | number) & { a?: string
 * }`.
 */
function intersection(members: readonly (readonly string[])[]): readonly string[] {
  const known = members.filter((member) => !isUnknown(member))
  if (known.length <= 1) return known[0] ?? unknownType
  return [known.map((member) => (member.length === 1 ? member[0]! : `(${member.join(" | ")})`)).join(" & ")]
}

/**
 * JSON.stringify returns undefined for undefined, which has no JSON form.
 */
const literal = (value: unknown) => JSON.stringify(value) ?? "unknown"

/** Uses one line, or several lines if `depth` is set. */
function objectType(schema: JsonRecord, render: (schema: unknown) => string, depth: number | undefined) {
  const { properties, additionalProperties } = schema
  const required = requiredOf(schema)
  const members = Object.entries(isRecord(properties) ? properties : {}).map(([name, property]) => ({
    property,
    text: `${nameText(name)}${required.includes(name) ? "" : "?"}: ${render(property)}`
  }))
  // Only a schema adds an index signature. `additionalProperties: true` or false leaves the type
  // as it is.
  if (isRecord(additionalProperties)) {
    members.push({ property: undefined, text: `[key: string]: ${render(additionalProperties)}` })
  }
  if (members.length === 0) return "{}"
  if (depth === undefined) return `{ ${members.map(({ text }) => text).join("; ")} }`

  const indentation = "  ".repeat(depth + 1)
  const lines = members.map(({ property, text }) => {
    // The index signature has no property schema, so it gets no comment. A comment ends with a
    // line break and can stand directly before the member.
    const comment = isRecord(property) ? jsdoc(property["description"], docTags(property), indentation) : ""
    return `${comment}${indentation}${text},`
  })
  return `{\n${lines.join("\n")}\n${"  ".repeat(depth)}}`
}

/**
 * "x-y" needs quotes, but "名" doesn't, because identifiers may contain letters of any script.
 */
const nameText = (name: string) => (isIdentifier(name) ? name : JSON.stringify(name))
export const isIdentifier = (name: string) => /^[\p{ID_Start}$_][\p{ID_Continue}$]*$/u.test(name)

export const requiredOf = ({ required }: JsonRecord): readonly unknown[] => (Array.isArray(required) ? required : [])

const docTags = ({ deprecated, default: value, format, minItems, maxItems }: JsonRecord) => [
  ...(deprecated === true ? ["@deprecated"] : []),
  ...(value === undefined ? [] : [`@default ${literal(value)}`]),
  ...(typeof format === "string" ? [`@format ${format}`] : []),
  ...(typeof minItems === "number" ? [`@minItems ${minItems}`] : []),
  ...(typeof maxItems === "number" ? [`@maxItems ${maxItems}`] : [])
]

/** Returns a comment with a line break at its end, or an empty string. */
export function jsdoc(description: unknown, tags: readonly string[], indentation: string) {
  const text = [...(typeof description === "string" ? [description] : []), ...tags].join("\n")
  const lines = text.split("\n").map((line) => line.replaceAll("*/", "* /").trimEnd())
  // Stops when no lines are left, because the first element is then undefined and not an empty
  // string.
  while (lines[0] === "") lines.shift()
  while (lines.at(-1) === "") lines.pop()
  if (lines.length === 0) return ""
  if (lines.length === 1) return `${indentation}/** ${lines[0]} */\n`
  // An empty line becomes " *" without a space at its end.
  const inner = lines.map((line) => `${indentation} *${line && ` ${line}`}\n`)
  return `${indentation}/**\n${inner.join("")}${indentation} */\n`
}

/**
 * If both keywords define the same name, the one in $defs is used.
 */
export const definitionsOf = ({ definitions, $defs }: JsonRecord): JsonRecord => ({
  ...(isRecord(definitions) && definitions),
  ...(isRecord($defs) && $defs)
})

/** Returns the name of the referenced definition, or undefined if it is in another document. */
export function definitionName(ref: string) {
  const name = /^#\/(?:\$defs|definitions)\/([^/]+)$/.exec(ref)?.[1]
  // "~1" must be replaced before "~0". In the other order, "~01" would first become "~1" and then
  // "/", although it stands for the text "~1".
  return name?.replaceAll("~1", "/").replaceAll("~0", "~")
}

/** Whether the schema contains a reference that can't be resolved, or that leads back to itself. */
function hasUnresolvedRef(schema: unknown, definitions: JsonRecord) {
  // `path` holds the schemas being visited, to detect cycles. `resolved` holds those that were
  // checked without a finding, so that shared definitions aren't searched again.
  const path = new Set<unknown>()
  const resolved = new Set<unknown>()

  /** `key` identifies the schema among its ancestors. */
  const isUnresolved = (key: unknown, schema: unknown, isReference: boolean): boolean => {
    // Coming back to a definition by its name means that it contains itself. Reaching the same
    // schema object in another way isn't a finding.
    if (path.has(key)) return isReference
    if (!isRecord(schema) || resolved.has(key)) return false
    path.add(key)
    const { $ref, anyOf, oneOf, allOf, properties, items, additionalProperties } = schema
    // A reference to another document keeps its full text as the name, which isn't expected among
    // the definitions and so counts as unresolved.
    const name = typeof $ref === "string" && $ref !== "" ? (definitionName($ref) ?? $ref) : undefined
    const inner = [anyOf, oneOf, allOf, isRecord(properties) ? Object.values(properties) : [], items].flat()
    const found =
      (name !== undefined && (!Object.hasOwn(definitions, name) || isUnresolved(name, definitions[name], true))) ||
      [...inner, additionalProperties].some((part) => isUnresolved(part, part, false))
    // Must be removed after the visit, because a second reference beside the first one is not a
    // cycle.
    path.delete(key)
    if (!found) resolved.add(key)
    return found
  }
  return isUnresolved(schema, schema, false)
}
