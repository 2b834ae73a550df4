// Normalizes the named schemas of the OpenAPI document: one per shape, with a name that is valid for a type.

import {
  allowNull,
  type JsonSchema,
  reference,
  referencesIn,
  stableForm,
  withoutNull
} from "#server/http/openapi/schema.ts"

interface WithComponents {
  readonly components: { readonly schemas: Record<string, JsonSchema> }
}

export function normalizeComponents(document: WithComponents) {
  const { schemas } = document.components
  for (const [name, schema] of Object.entries(schemas)) schemas[name] = withoutNull(schema)
  // Copies may differ only in their references to other copies, so this repeats until nothing changes.
  while (renameAll(document, typeName) + renameAll(document, (name) => baseName(name, schemas)) > 0);

  for (const [name, override] of Object.entries(overrides)) if (schemas[name] !== undefined) override(schemas[name])
  schemas["BadRequestError"] = namedError("BadRequest", {
    kind: { type: "string", enum: ["Params", "Headers", "Query", "Body", "Payload"] }
  })
  schemas["NotFoundError"] = namedError("NotFoundError")
  schemas["ForbiddenError"] = namedError("Forbidden")
  rename(document, "BadRequest", "BadRequestError")
}

/** Removes unused schemas that Effect generates for its encoded forms. */
export function dropUnusedSchemas(document: WithComponents) {
  const usedReferences = new Set(referencesIn(document).map(({ $ref }) => $ref))
  for (const name of Object.keys(document.components.schemas)) {
    if (/Encoded|^effect/i.test(name) && !usedReferences.has(reference(name).$ref))
      delete document.components.schemas[name]
  }
}

/**
 * Converts "SyncEvent.session.updated" to "SyncEventSessionUpdated". The suffix "Encoded" is dropped, since all schemas
 * in the document are encoded ones.
 */
const typeName = (name: string) =>
  name
    .replace(/Encoded(?=(?:_\d+)?$)/, "")
    .replace(/(?:^|[^A-Za-z\d]+)(.?)/g, (_separator, first: string) => first.toUpperCase())

/** A schema that is declared again on a route gets a numbered name. */
function baseName(name: string, schemas: Record<string, JsonSchema>) {
  const base = name.replace(/\d+$/, "")
  return base in schemas ? base : name
}

/** Renames components, unless the new name belongs to another shape. Returns the number of renamed components. */
function renameAll(document: WithComponents, newName: (name: string) => string) {
  const { schemas } = document.components
  let count = 0
  for (const [name, schema] of Object.entries(schemas)) {
    const wantedName = newName(name)
    if (wantedName === name || stableForm(schemas[wantedName] ?? schema) !== stableForm(schema)) continue
    schemas[wantedName] ??= schema
    rename(document, name, wantedName)
    count++
  }
  return count
}

function rename(document: WithComponents, from: string, to: string) {
  delete document.components.schemas[from]
  const { $ref } = reference(from)
  for (const referrer of referencesIn(document)) if (referrer.$ref === $ref) Object.assign(referrer, reference(to))
}

/** Corrections for schemas that are less precise than clients need. */
const overrides: Readonly<Record<string, (schema: JsonSchema) => void>> = {
  AgentConfig: (schema) => allowAnyKey(schema),
  GlobalSession: (schema) => allowNull(schema, "project"),
  ProviderConfig: ({ properties }) => {
    allowAnyKey(properties?.["options"])
    allowAnyKey(valuesOf(valuesOf(properties?.["models"])?.properties?.["variants"]))
  },
  Workspace: (schema) => allowNull(schema, "branch", "directory", "extra"),
  WorkspaceCreateInput: (schema) => allowNull(schema, "branch", "extra")
}

const allowAnyKey = (schema: JsonSchema = {}) => void (schema.additionalProperties = {})
const valuesOf = ({ additionalProperties: values }: JsonSchema = {}) =>
  typeof values === "object" ? values : undefined

const namedError = (name: string, fields: Record<string, JsonSchema> = {}): JsonSchema => ({
  type: "object",
  required: ["name", "data"],
  properties: {
    name: { type: "string", enum: [name] },
    data: { type: "object", required: ["message"], properties: { message: { type: "string" }, ...fields } }
  }
})
