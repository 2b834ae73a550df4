// Converts a tool's JSON Schema to the dialect of a protocol or model family. Unsupported keywords are dropped.

import { Record } from "effect"
import { isRecord, type JsonRecord, withoutAbsent } from "#common/json.ts"

type Node = Record<string, unknown>

export const combiners = ["anyOf", "oneOf", "allOf"]
export const isCombined = (node: JsonRecord) => combiners.some((name) => Array.isArray(node[name]))

const schemaWords = (
  "type properties items prefixItems enum const $ref additionalProperties " +
  "patternProperties required not if then else"
).split(" ")
export const isEmptySchema = (node: JsonRecord) => !isCombined(node) && !schemaWords.some((word) => word in node)

/** Gemini requires string enums and typed array items, and allows `properties` only on objects. */
function sanitizeNode(node: unknown): unknown {
  if (Array.isArray(node)) return node.map(sanitizeNode)
  if (!isRecord(node)) return node
  const result = Record.map(node, (value, name) =>
    name === "enum" && Array.isArray(value) ? value.map(String) : sanitizeNode(value)
  )
  const { properties, required } = result
  if (Array.isArray(result["enum"]) && /^(integer|number)$/.test(`${result["type"]}`)) result["type"] = "string"
  if (result["type"] === "object" && isRecord(properties) && Array.isArray(required)) {
    result["required"] = required.filter((name) => name in properties)
  }
  if (isCombined(result)) return result
  if (result["type"] === "array") {
    const items = result["items"] ?? {}
    result["items"] = isRecord(items) && isEmptySchema(items) ? { ...items, type: "string" } : items
  }
  if (typeof result["type"] === "string" && result["type"] !== "object") {
    delete result["properties"]
    delete result["required"]
  }
  return result
}

/** Gemini's native schema format, which has few keywords. Returns undefined for objects without properties. */
function projectNode(node: unknown): JsonRecord | undefined {
  if (!isRecord(node)) return undefined
  const { type, properties, items } = node
  if (type === "object" && !isCombined(node) && Object.keys(isRecord(properties) ? properties : {}).length === 0) {
    return undefined
  }
  const projectAll = (nodes: unknown) => (Array.isArray(nodes) ? nodes.map(projectNode) : undefined)
  const result: Node = {
    description: node["description"],
    required: node["required"],
    format: node["format"],
    type: Array.isArray(type) ? type.find((name) => name !== "null") : type,
    nullable: (Array.isArray(type) && type.includes("null")) || undefined,
    enum: "const" in node ? [node["const"]] : node["enum"],
    properties: isRecord(properties) ? withoutAbsent(Record.map(properties, projectNode)) : undefined,
    items: projectAll(items) ?? projectNode(items),
    allOf: projectAll(node["allOf"]),
    anyOf: projectAll(node["anyOf"]),
    oneOf: projectAll(node["oneOf"]),
    minLength: node["minLength"]
  }
  return withoutAbsent(result)
}

/** Removes null variants from `anyOf`. A single remaining variant replaces the `anyOf`. */
function removeNullSchemas(node: unknown): unknown {
  if (Array.isArray(node)) return node.map(removeNullSchemas)
  if (!isRecord(node)) return node
  const { anyOf, ...rest } = node
  if (!Array.isArray(anyOf)) return Record.map(node, removeNullSchemas)
  const result = Record.map(rest, removeNullSchemas)
  const variants = anyOf.filter((variant) => !isRecord(variant) || variant["type"] !== "null").map(removeNullSchemas)
  const [only] = variants
  return variants.length === 1 && isRecord(only) ? { ...result, ...only } : { ...result, anyOf: variants }
}

/** Moonshot accepts neither tuples nor keywords beside a `$ref`. */
function moonshotNode(node: unknown): unknown {
  if (Array.isArray(node)) return node.map(moonshotNode)
  if (!isRecord(node)) return node
  if (typeof node["$ref"] === "string") return { $ref: node["$ref"] }
  const { prefixItems, unevaluatedItems: _, ...rest } = node
  const result = Record.map(rest, moonshotNode)
  const tuple = Array.isArray(node["items"]) ? node["items"] : "items" in node ? undefined : prefixItems
  return Array.isArray(tuple) ? { ...result, items: moonshotNode(tuple[0] ?? {}) } : result
}

/**
 * OpenAI requires an object at the top level. An `anyOf` there becomes one object with the properties of all variants.
 */
function openAI(schema: JsonRecord): JsonRecord {
  const { anyOf, ...rest } = schema
  const variants = (Array.isArray(anyOf) ? anyOf : []).filter(isRecord)
  if (variants.length === 0) return removeNullSchemas({ ...schema, type: "object" }) as JsonRecord
  const members = variants.toReversed().map(({ properties }) => (isRecord(properties) ? properties : {}))
  const merged = { ...rest, type: "object", properties: Object.assign({}, ...members), additionalProperties: false }
  return removeNullSchemas(merged) as JsonRecord
}

const dialects = { gemini: sanitizeNode, moonshot: moonshotNode }

/** Applies the dialect of the model's family, whichever protocol is used. */
const modelCompatibility = (schema: JsonRecord, dialect: keyof typeof dialects | undefined): JsonRecord =>
  dialect === undefined ? schema : (dialects[dialect](schema) as JsonRecord)

export const ToolSchemaProjection = {
  modelCompatibility,
  sanitizeNode,
  projectNode,
  removeNullSchemas,
  moonshotNode,
  openAI
}
