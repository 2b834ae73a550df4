// What a model is told of a tool that it can call from a script.

import { Schema } from "effect"
import { isRecord, type JsonRecord } from "#common/json.ts"
import { definitionName, definitionsOf, isIdentifier, renderSchema, requiredOf } from "#server/codemode/tool/render.ts"
import type { DataSchema, ToolDefinition } from "#server/codemode/tool/tree.ts"
import { fromSchema } from "#server/tool/schema.ts"

export interface Description {
  /** Dotted, as in "library.find". */
  readonly path: string
  readonly description: string
  readonly signature: string
}

/** How a script names it. */
export function toolExpression(path: string) {
  const members = path.split(".").map((name) => (isIdentifier(name) ? `.${name}` : `[${JSON.stringify(name)}]`))
  return `tools${members.join("")}`
}

export function describeDefinition(path: string, { description, input, output }: ToolDefinition): Description {
  const result = output === undefined ? "unknown" : typeText(output)
  return { path, description, signature: `${toolExpression(path)}(input: ${typeText(input)}): Promise<${result}>` }
}

/** Every request to a model tells of the same tools. */
const typeTexts = new WeakMap<DataSchema, string>()

function typeText(schema: DataSchema) {
  const known = typeTexts.get(schema) ?? writeType(jsonSchemaOf(schema))
  typeTexts.set(schema, known)
  return known
}

/** On one line, if there is nothing to explain. */
function writeType(schema: JsonRecord) {
  const pretty = renderSchema(schema, { definitions: {}, pretty: true })
  return pretty.includes("/**") ? pretty : renderSchema(schema, { definitions: {}, pretty: false })
}

/** The members of its input, as far as the schema tells them. */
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
