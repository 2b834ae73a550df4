// Normalizes one operation of the OpenAPI document.

import {
  allowNull,
  alternatives,
  type JsonSchema,
  reference,
  stableForm,
  withoutNull
} from "#server/http/openapi/schema.ts"

type Content = Record<string, { schema?: JsonSchema }>

interface Answer {
  description: string
  headers?: Record<string, { description: string; schema: JsonSchema }>
  content?: Content
}

export interface Operation {
  operationId: string
  tags?: string[]
  summary?: string
  description?: string
  parameters?: { name: string; in: string; required?: boolean; schema?: JsonSchema }[]
  requestBody?: { required?: boolean; content: Content }
  responses: Record<string, Answer>
  security?: unknown
  "x-websocket"?: boolean
}

/** `route` contains the method and the path, as in "GET /session". */
export function normalizeOperation(route: string, operation: Operation) {
  const { parameters = [], requestBody, responses } = operation
  delete operation.security
  delete requestBody?.required
  for (const { content = {} } of [...Object.values(responses), ...(requestBody ? [requestBody] : [])]) {
    for (const medium of Object.values(content))
      if (medium.schema !== undefined) medium.schema = withoutNull(medium.schema)
  }
  for (const parameter of parameters) {
    const exact = parameter.in === "query" ? queryParameterSchemas[`${route} ${parameter.name}`] : undefined
    const { description } = parameter.schema ?? {}
    const described = exact && { ...exact, ...(description !== undefined && { description }) }
    if (parameter.schema !== undefined) parameter.schema = described ?? withoutNull(parameter.schema)
  }

  responses["200"] &&= successOverrides[route]?.(responses["200"]) ?? responses["200"]
  if (responses["200"] && pageHeaders[route]) responses["200"].headers = pageHeaders[route]
  for (const { status, description, errors, when } of commonErrors) {
    if (!when(operation)) continue
    const declared = responses[status]?.content?.["application/json"]?.schema
    responses[status] = {
      description,
      content: json(union([...(declared ? [declared] : []), ...errors.map(reference)]))
    }
  }
  responses["401"] = unauthorized
  if (hasBody(operation)) responses["415"] = unsupportedType
  if (route === "POST /experimental/console/switch") delete responses["400"]
  if (/^GET \/api\/pty\/[^/]+\/connect$/.test(route)) operation["x-websocket"] = true
  // null moves the session back to the project's own checkout.
  if (route === "POST /experimental/workspace/warp")
    allowNull(requestBody?.content["application/json"]?.schema ?? {}, "id")
}

const json = (schema: JsonSchema): Content => ({ "application/json": { schema } })

function union(schemas: JsonSchema[]) {
  const distinct = new Map(schemas.flatMap(alternatives).map((schema) => [stableForm(schema), schema]))
  return withoutNull({ anyOf: [...distinct.values()] })
}

const number = { type: "number" }
const flag = { anyOf: [{ type: "boolean" }, { type: "string", enum: ["true", "false"] }] }

/** Schemas of query parameters. All values are strings in a query, but clients pass other types. */
const queryParameterSchemas: Readonly<Record<string, JsonSchema>> = {
  "GET /experimental/session start": number,
  "GET /experimental/session roots": flag,
  "GET /experimental/session archived": flag,
  "GET /experimental/session cursor": number,
  "GET /experimental/session limit": number,
  "GET /find/file limit": { type: "integer", minimum: 1, maximum: 200 },
  "GET /session start": number,
  "GET /session roots": flag,
  "GET /session limit": number,
  "GET /session/{sessionID}/message limit": { type: "integer", minimum: 0, maximum: Number.MAX_SAFE_INTEGER },
  "GET /vcs/diff context": { type: "integer", minimum: 0 },
  "GET /api/session limit": number,
  "GET /api/session/{sessionID}/message limit": number,
  "GET /api/session/{sessionID}/history limit": number,
  "GET /api/session/{sessionID}/history after": number
}

const eventStream = (item: string) => (): Answer => ({
  description: "Event stream",
  content: { "text/event-stream": { schema: reference(item) } }
})

const finishedTurnResponse = ({ description }: Answer): Answer => ({
  description,
  content: json({
    type: "object",
    required: ["info", "parts"],
    properties: { info: reference("AssistantMessage"), parts: { type: "array", items: reference("Part") } }
  })
})

const successOverrides: Readonly<Record<string, (generated: Answer) => Answer>> = {
  "GET /api/event": eventStream("V2Event"),
  "GET /event": eventStream("Event"),
  "GET /global/event": eventStream("GlobalEvent"),
  "POST /session/{sessionID}/message": finishedTurnResponse,
  "POST /session/{sessionID}/command": finishedTurnResponse
}

const unauthorized: Answer = { description: "The server has a password, and the request doesn't have it" }
const unsupportedType: Answer = {
  description: "The body must be JSON, with the content type application/json",
  content: { "text/plain": { schema: { type: "string" } } }
}

const text = { type: "string" }
const headersFor = (parameter: string) => ({
  "X-Next-Cursor": {
    description: `The parameter "${parameter}" of the next page. Missing on the last page.`,
    schema: text
  },
  Link: { description: 'The address of the next page, with rel="next"', schema: text }
})

/** Lists whose body is a plain array, so that only headers can lead to the next page. */
const pageHeaders: Readonly<Record<string, Answer["headers"]>> = {
  "GET /session": headersFor("cursor"),
  "GET /session/{sessionID}/message": headersFor("before"),
  "GET /experimental/session": headersFor("cursor")
}

const always = () => true
const hasBody = ({ requestBody }: Operation) => requestBody !== undefined
const hasInput = (operation: Operation) => hasBody(operation) || Boolean(operation.parameters?.length)
const readsSettings = ({ operationId, parameters = [] }: Operation) =>
  operationId.startsWith("global.config.") || parameters.some(({ name }) => name === "directory")

/** Errors that can occur on all routes, besides those that a route declares. */
const commonErrors = [
  { status: "400", description: "Bad request", errors: ["BadRequestError"], when: hasInput },
  { status: "400", description: "Bad request", errors: ["ConfigError"], when: readsSettings },
  {
    status: "404",
    description: "Not found",
    errors: ["NotFoundError"],
    when: ({ responses }: Operation) => responses["404"]?.content !== undefined
  },
  {
    status: "403",
    description: "Pages of this origin may not use the server",
    errors: ["ForbiddenError"],
    when: always
  },
  { status: "413", description: "The body is too large", errors: ["BadRequestError"], when: hasBody },
  { status: "500", description: "Unexpected server error", errors: ["UnknownError"], when: always },
  { status: "503", description: "The project was closed meanwhile", errors: ["UnknownError"], when: always },
  { status: "507", description: "A disk is full", errors: ["DiskFullError"], when: always }
]
