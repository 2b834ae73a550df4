// Adapts the JSON Schema of a tool's arguments to what the provider accepts.

import { Record } from "effect"
import { isRecord } from "#common/json.ts"
import type { ProviderModel } from "#common/records/provider.ts"
import { combiners, isCombined, isEmptySchema } from "#server/llm/tool-schema-projection.ts"
import { hasTrait } from "#server/provider/package.ts"

type Rewrite = (node: unknown) => unknown

/** Returns the schema in the form that the model's provider accepts. */
export function schema({ api, providerID }: ProviderModel, node: unknown): unknown {
  const rewrites: readonly (readonly [applies: boolean, rewrite: Rewrite])[] = [
    [hasTrait({ api }, "strictSchema"), sanitizeOpenAISchema],
    [providerID === "moonshotai" || /kimi/i.test(api.id), toMoonshotSchema],
    [providerID === "google" || api.id.includes("gemini"), toGeminiSchema]
  ]
  return rewrites.reduce((result, [applies, rewrite]) => (applies ? rewrite(result) : result), node)
}

const typeNames = ["string", "number", "boolean", "integer", "object", "array", "null"]

/** OpenAI accepts a strict subset: other keywords are dropped, and every node gets a type. */
const sanitizeOpenAISchema: Rewrite = (node) => {
  if (typeof node === "boolean") return { type: "string" }
  if (Array.isArray(node)) return node.map(sanitizeOpenAISchema)
  if (!isRecord(node)) return node

  const result: Record<string, unknown> = {}
  for (const name of ["$ref", "description"]) if (typeof node[name] === "string") result[name] = node[name]
  if ("const" in node) result["enum"] = [node["const"]]
  else if (Array.isArray(node["enum"])) result["enum"] = node["enum"]
  if (isRecord(node["properties"])) result["properties"] = Record.map(node["properties"], sanitizeOpenAISchema)
  if (Array.isArray(node["required"])) result["required"] = node["required"].filter((name) => typeof name === "string")
  if (node["items"] !== undefined) result["items"] = sanitizeOpenAISchema(node["items"])
  const additional = node["additionalProperties"]
  if (additional !== undefined) {
    result["additionalProperties"] = typeof additional === "boolean" ? additional : sanitizeOpenAISchema(additional)
  }
  for (const name of combiners) if (Array.isArray(node[name])) result[name] = sanitizeOpenAISchema(node[name])
  for (const name of ["$defs", "definitions"]) {
    if (isRecord(node[name])) result[name] = Record.map(node[name], sanitizeOpenAISchema)
  }

  const declared = [node["type"]].flat().filter((type) => typeNames.includes(type as string))
  if (declared.length === 0 && ("$ref" in result || isCombined(result))) return result
  const types = declared.length > 0 ? declared : inferTypes(node, result)
  if (types.length === 0) return {}
  result["type"] = types.length === 1 ? types[0] : types
  if (types.includes("object")) result["properties"] ??= {}
  if (types.includes("array")) result["items"] ??= { type: "string" }
  return result
}

function inferTypes(node: Readonly<Record<string, unknown>>, result: Readonly<Record<string, unknown>>) {
  const has = (...names: readonly string[]) => names.some((name) => name in node)
  if (has("properties", "required", "additionalProperties")) return ["object"]
  if (has("items", "prefixItems")) return ["array"]
  if ("enum" in result || has("format")) return ["string"]
  return has("minimum", "maximum", "exclusiveMinimum", "exclusiveMaximum", "multipleOf") ? ["number"] : []
}

/** Moonshot accepts neither tuples nor keywords beside a `$ref`. */
const toMoonshotSchema: Rewrite = (node) => {
  if (Array.isArray(node)) return node.map(toMoonshotSchema)
  if (!isRecord(node)) return node
  if (typeof node["$ref"] === "string") return { $ref: node["$ref"] }
  const result = Record.map(node, toMoonshotSchema)
  return Array.isArray(result["items"]) ? { ...result, items: result["items"][0] ?? {} } : result
}

/** Gemini accepts one type per node, and only string enums. */
const toGeminiSchema: Rewrite = (node) => {
  if (Array.isArray(node)) return node.map(toGeminiSchema)
  if (!isRecord(node)) return node

  const result: Record<string, unknown> = Record.map(node, toGeminiSchema)
  if (Array.isArray(node["enum"])) {
    result["enum"] = node["enum"].map(String)
    if (result["type"] === "integer" || result["type"] === "number") result["type"] = "string"
  }
  if (Array.isArray(result["type"])) {
    const types = result["type"].filter((type) => type !== "null")
    if (types.length === 0) result["type"] = "null"
    else {
      if (types.length < result["type"].length) result["nullable"] = true
      result["anyOf"] = types.map((type) => ({ type }))
      delete result["type"]
    }
  }

  const { type, properties, required } = result
  if (type === "object" && isRecord(properties) && Array.isArray(required)) {
    result["required"] = required.filter((name) => Object.hasOwn(properties, name))
  }
  if (isCombined(result)) return result
  if (type === "array") {
    const items = result["items"] ?? {}
    result["items"] = isRecord(items) && isEmptySchema(items) ? { ...items, type: "string" } : items
  }
  // Checks for a string, because "type" can also be the name of an argument, with a schema as its value.
  if (typeof type === "string" && type !== "object") {
    delete result["properties"]
    delete result["required"]
  }
  return result
}
