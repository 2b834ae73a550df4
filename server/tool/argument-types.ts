// Corrects the types of arguments whose meaning is certain. Small models write "3" for 3, lists as JSON text, and null for
// what they leave out.

import { isRecord, parseJson } from "#common/json.ts"

const typeChecks: Readonly<Record<string, (value: unknown) => boolean>> = {
  array: Array.isArray,
  boolean: (value) => typeof value === "boolean",
  integer: Number.isInteger,
  number: Number.isFinite,
  object: isRecord,
  string: (value) => typeof value === "string"
}

/** Takes the JSON Schema that the model was given. Returns what can't be corrected as it is. */
export function correctTypes(value: unknown, schema: unknown): unknown {
  if (!isRecord(schema)) return value
  const { type, properties, items, required = [] } = schema
  const hasType = typeChecks[`${type}`]
  if (hasType === undefined) return value
  const meant = hasType(value) ? value : convert(value, type === "string")
  if (!hasType(meant)) return value
  if (Array.isArray(meant)) return meant.map((item) => correctTypes(item, items))
  if (!isRecord(meant) || !isRecord(properties)) return meant
  const isLeftOut = (name: string, member: unknown) => {
    const type = isRecord(properties[name]) && properties[name]["type"]
    if (typeof type !== "string" || (Array.isArray(required) && required.includes(name))) return false
    // An empty text can be meant, but not as a number.
    return member === null || (type !== "string" && ["", "null", "None"].includes(member as string))
  }
  return Object.fromEntries(
    Object.entries(meant)
      .filter(([name, member]) => !isLeftOut(name, member))
      .map(([name, member]) => [name, correctTypes(member, properties[name])])
  )
}

function convert(value: unknown, isText: boolean) {
  if (isText) return ["number", "boolean"].includes(typeof value) ? `${value}` : value
  // Python's spelling.
  return typeof value === "string" ? parseJson(value.replace(/^(True|False)$/, (word) => word.toLowerCase())) : value
}
