// Describes a tool for scripts: its path, description and signature.

import { Schema } from "effect"
import { isRecord, type JsonRecord } from "#common/json.ts"
import { definitionName, definitionsOf, isIdentifier, renderSchema, requiredOf } from "#server/codemode/tool/render.ts"
import type { DataSchema, ToolDefinition } from "#server/codemode/tool/tree.ts"
import { fromSchema } from "#server/tool/schema.ts"

export interface Description {
  /** Separated by dots, such as "library.find". */
  readonly path: string
  readonly description: string
  readonly signature: string
}

/** Returns the expression that refers to the tool in a script. */
export function toolExpression(path: string) {
  const members = path.split(".").map((name) => (isIdentifier(name) ? `.${name}` : `[${JSON.stringify(name)}]`))
  return `tools${members.join("")}`
}

export function describeDefinition(path: string, { description, input, output }: ToolDefinition): Description {
  const result = output === undefined ? "unknown" : typeText(output)
  return { path, description, signature: `${toolExpression(path)}(input: ${typeText(input)}): Promise<${result}>` }
}

/** Cached, because every request to a model describes the same tools. */
const typeTexts = new WeakMap<DataSchema, string>()

function typeText(schema: DataSchema) {
  const known = typeTexts.get(schema) ?? writeType(jsonSchemaOf(schema))
  typeTexts.set(schema, known)
  return known
}

/** Uses one line unless the type contains comments. */
function writeType(schema: JsonRecord) {
  const pretty = renderSchema(schema, { definitions: {}, pretty: true })
  return pretty.includes("/**") ? pretty : renderSchema(schema, { definitions: {}, pretty: false })
}

/** Returns the properties of the tool's input, if the schema declares any. */
export function inputProperties({ input }: ToolDefinition) {
  const root = jsonSchemaOf(input)
  const name = typeof root["$ref"] === "string" ? definitionName(root["$ref"]) : undefined
  const schema = name === undefined ? root : definitionsOf(root)[name]
  if (!isRecord(schema) || !isRecord(schema["properties"])) return []
  const required = requiredOf(schema)
  return Object.entries(schema["properties"]).map(([name, property]) => ({
    name,
    description:
      isRecord(property) && typeof property["description"] === "string" ? property["description"] : undefined,
    required: required.includes(name)
  }))
}

const jsonSchemaOf = (schema: DataSchema): JsonRecord => (Schema.isSchema(schema) ? fromSchema(schema) : schema)
