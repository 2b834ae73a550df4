// Builds the OpenAPI document, from which clients are generated.

import { Schema, SchemaAST } from "effect"
import { HttpApi, type HttpApiGroup, OpenApi } from "effect/http-api"
import { Event } from "#common/records/event.ts"
import { NamedError } from "#common/records/named-error.ts"
import { configErrors, DiskFullError } from "#server/http/error.ts"
import { dropUnusedSchemas, normalizeComponents } from "#server/http/openapi/components.ts"
import { normalizeOperation, type Operation } from "#server/http/openapi/operation.ts"
import type { JsonSchema } from "#server/http/openapi/schema.ts"

export interface Document {
  paths: Record<string, Record<string, Operation>>
  components: { schemas: Record<string, JsonSchema>; securitySchemes?: Record<string, object> }
  tags: { name: string; description?: string }[]
  security?: unknown
}

export function openApiDocument<Groups extends HttpApiGroup.Constraint>(api: HttpApi.HttpApi<string, Groups>) {
  // No route declares these, but clients receive them.
  const completeApi = api.annotate(HttpApi.AdditionalSchemas, [
    Event.QuestionReplied.data.annotate({ identifier: "QuestionReplied" }),
    Event.QuestionRejected.data.annotate({ identifier: "QuestionRejected" }),
    Schema.Union(configErrors.map((error) => error.Schema)).annotate({ identifier: "ConfigError" }),
    DiskFullError.Schema,
    NamedError.Unknown.Schema
  ])
  // The generator caches its result and uses the same object in many places, so it is copied before it is changed.
  const document: Document = JSON.parse(JSON.stringify(OpenApi.fromApi(completeApi)))
  describeParameters(document, Object.values(api.groups as object))
  return matchLegacyOpenApi(document)
}

/** The generator describes the text of a parameter in the query, and so loses the descriptions of numbers. */
function describeParameters({ paths }: Document, groups: readonly HttpApiGroup.Top[]) {
  for (const { path, method, query } of groups.flatMap(({ endpoints }) => Object.values(endpoints))) {
    const { ast } = Schema.toType(query ?? Schema.Struct({}))
    const fields = SchemaAST.isObjects(ast) ? ast.propertySignatures : []
    const { parameters = [] } = paths[path.replace(/:(\w+)/g, "{$1}")]?.[method.toLowerCase()] ?? {}
    for (const { name, schema } of parameters) {
      const field = fields.find((field) => field.name === name)
      const description = field && SchemaAST.resolveDescription(field.type)
      if (schema && description !== undefined) schema["description"] = description
    }
  }
}

const securitySchemes = {
  password: {
    type: "http",
    scheme: "basic",
    description: 'The user "kestrune", unless KESTRUNE_SERVER_USERNAME names another, and KESTRUNE_SERVER_PASSWORD.'
  },
  token: {
    type: "apiKey",
    in: "query",
    name: "auth_token",
    description: 'The same for clients that can\'t set headers: "user:password" in Base64.'
  }
}

function matchLegacyOpenApi(document: Document) {
  normalizeComponents(document)
  document.components.securitySchemes = securitySchemes
  // The empty object stands for a server without a password.
  document.security = [{}, ...Object.keys(securitySchemes).map((name) => ({ [name]: [] }))]
  for (const [path, operations] of Object.entries(document.paths)) {
    for (const [method, operation] of Object.entries(operations)) {
      normalizeOperation(`${method.toUpperCase()} ${path}`, operation)
    }
  }
  dropUnusedSchemas(document)
  // Several groups have the same title.
  document.tags = [...Map.groupBy(document.tags, ({ name }) => name).values()].map((duplicates) =>
    Object.assign({}, ...duplicates.toReversed())
  )
  return document
}
