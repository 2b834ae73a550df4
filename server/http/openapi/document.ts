// Builds the OpenAPI document, from which clients are generated.

import { Schema } from "effect"
import { HttpApi, type HttpApiGroup, OpenApi } from "effect/http-api"
import { Event } from "#common/event.ts"
import { NamedError } from "#common/named-error.ts"
import { configErrors, DiskFullError } from "#server/http/error.ts"
import { dropUnusedSchemas, normalizeComponents } from "#server/http/openapi/components.ts"
import { normalizeOperation, type Operation } from "#server/http/openapi/operation.ts"
import type { JsonSchema } from "#server/http/openapi/schema.ts"

export interface Document {
  paths: Record<string, Record<string, Operation>>
  components: { schemas: Record<string, JsonSchema>; securitySchemes?: unknown }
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
  return matchLegacyOpenApi(JSON.parse(JSON.stringify(OpenApi.fromApi(completeApi))))
}

function matchLegacyOpenApi(document: Document) {
  normalizeComponents(document)
  delete document.components.securitySchemes
  delete document.security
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
