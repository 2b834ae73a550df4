// Reads what a connected server offers: its paged lists, and its tools in a form that the agent can call.

import type { Client } from "@modelcontextprotocol/sdk/client/index.js"
import type { RequestOptions } from "@modelcontextprotocol/sdk/shared/protocol.js"
import type * as Protocol from "@modelcontextprotocol/sdk/types.js"
import { Effect } from "effect"
import { isRecord, type JsonRecord } from "#common/json.ts"
import { isProtocolError, McpError, tryMcpCall, withoutErrorCode } from "#server/mcp/error.ts"
import { hasNonAscii, promptKey, resourceKey } from "#server/mcp/key.ts"
import { callAsTask } from "#server/mcp/task.ts"

const MAX_LIST_PAGES = 100

export type McpResult = Protocol.CallToolResult & { readonly metadata?: JsonRecord }

/**
 * Sends a request to the server, with its timeout, which is shorter for lists: commands and pages wait for these.
 * Interruption cancels the request on the server.
 */
export type Send = <Answer>(
  request: (client: Client, options: RequestOptions) => Promise<Answer>,
  kind?: "call" | "list"
) => Effect.Effect<Answer, McpError>

export interface McpTool {
  /** The server's name in the configuration. */
  readonly server: string
  /** Server and tool name, joined as in the tool's key but without replacing characters. */
  readonly originalKey: string
  /** The definition from the server. */
  readonly def: Protocol.Tool
  readonly description: string
  readonly inputSchema: JsonRecord
  readonly execute: (args: JsonRecord | undefined) => Effect.Effect<McpResult, McpError>
}

type Page = { readonly nextCursor?: string | undefined }
type Cursor = { readonly cursor: string } | undefined

export interface List<Item> {
  readonly label: string
  readonly capability: "prompts" | "resources"
  readonly read: (send: Send) => Effect.Effect<readonly Item[], McpError>
  readonly key: (server: string, item: Item) => string
}

export const lists = {
  prompts: {
    label: "prompts",
    capability: "prompts",
    read: (send) =>
      paginate(
        (cursor) => send((client, options) => client.listPrompts(cursor, options)),
        (page) => page.prompts
      ),
    key: (server, { name }) => promptKey(server, name)
  } satisfies List<Protocol.Prompt>,
  resources: {
    label: "resources",
    capability: "resources",
    read: (send) =>
      paginate(
        (cursor) => send((client, options) => client.listResources(cursor, options)),
        (page) => page.resources
      ),
    key: (server, { uri }) => resourceKey(server, uri)
  } satisfies List<Protocol.Resource>,
  resourceTemplates: {
    label: "resource templates",
    capability: "resources",
    read: (send) =>
      paginate(
        (cursor) => send((client, options) => client.listResourceTemplates(cursor, options)),
        (page) => page.resourceTemplates
      ),
    key: (server, { uriTemplate }) => resourceKey(server, uriTemplate)
  } satisfies List<Protocol.ResourceTemplate>
}

/** Returns the items with their keys. Returns an empty list if the server doesn't support it or the request fails. */
export const fetchList = Effect.fnUntraced(function* <Item>(
  { name: server, client, send }: { readonly name: string; readonly client: Client; readonly send: Send },
  { label, capability, read, key }: List<Item>
) {
  if (client.getServerCapabilities()?.[capability] === undefined) return []
  const items = yield* Effect.catch(
    read((request) => send(request, "list")),
    ({ message }) => Effect.as(Effect.logWarning(`failed to get ${label}`, { clientName: server, error: message }), [])
  )
  return items.map((item) => [key(server, item), { ...item, client: server }] as const)
})

export function listTools(client: Client, timeout: number): Effect.Effect<readonly Protocol.Tool[], McpError> {
  if (client.getServerCapabilities()?.tools === undefined) return Effect.succeed([])
  // If the library can't compile the output schema of one tool, it rejects the whole list. This reads the tools without
  // output schemas.
  const listWithoutOutputSchemas = (params: Cursor) =>
    tryMcpCall(async (signal) => {
      const { ListToolsResultSchema, ToolSchema } = await import("@modelcontextprotocol/sdk/types.js")
      const lenientSchema = ListToolsResultSchema.extend({
        tools: ToolSchema.omit({ outputSchema: true }).loose().array()
      })
      return await client.request({ method: "tools/list", params }, lenientSchema, { timeout, signal })
    })
  return paginate(
    (cursor) =>
      tryMcpCall((signal) => client.listTools(cursor, { timeout, signal })).pipe(
        Effect.catchIf(isOutputSchemaValidationError, () => listWithoutOutputSchemas(cursor))
      ),
    (page): readonly Protocol.Tool[] => page.tools
  )
}

/** The library throws untyped errors for these, so this checks the message of its schema parser or compiler. */
const isOutputSchemaValidationError = ({ cause, message }: McpError) =>
  !isProtocolError(cause) && /schema|reference|regular expression|must be/i.test(message)

export const paginate = Effect.fnUntraced(function* <Answer extends Page, Item>(
  request: (cursor: Cursor) => Effect.Effect<Answer, McpError>,
  itemsOf: (page: Answer) => readonly Item[]
) {
  const pages: Answer[] = []
  let next: Cursor
  while (pages.length < MAX_LIST_PAGES) {
    const page = yield* request(next)
    const cursor = page.nextCursor
    if (!cursor) return [...pages, page].flatMap(itemsOf)
    if (pages.some(({ nextCursor }) => nextCursor === cursor)) {
      return yield* new McpError({ message: `MCP list returned duplicate cursor: ${cursor}` })
    }
    pages.push(page)
    next = { cursor }
  }
  return yield* new McpError({ message: `MCP list exceeded ${MAX_LIST_PAGES} pages` })
})

export const convertTool = (server: string, def: Protocol.Tool, send: Send): McpTool => ({
  server,
  originalKey: `${server}_${def.name}`,
  def,
  description: describe(`${server}_${def.name}`, def.description),
  inputSchema: {
    ...def.inputSchema,
    type: "object",
    properties: def.inputSchema.properties ?? {},
    additionalProperties: false
  },
  execute: (args = {}) =>
    send((client, timeout) => {
      const call = { name: def.name, arguments: args }
      // Servers report progress only if there is a callback. Each report resets the timeout.
      const options = { ...timeout, resetTimeoutOnProgress: true, onprogress: () => {} }
      const isTask = def.execution?.taskSupport === "required"
      return isTask ? callAsTask(client, call, options) : client.callTool(call, undefined, options)
    }).pipe(Effect.flatMap((result) => toMcpResult(result as Protocol.CallToolResult)))
})

/** How a link to a resource is written for the model. */
export const describeLink = ({ name, uri }: Pick<Protocol.ResourceLink, "name" | "uri">) => `${name}: ${uri}`

/** Begins with the original name if the key hashes it, as the user calls the tool or its server by that name. */
function describe(originalKey: string, description = "") {
  if (!hasNonAscii(originalKey)) return description
  return description === "" ? originalKey : `${originalKey}: ${description}`
}

function toMcpResult(result: Protocol.CallToolResult): Effect.Effect<McpResult, McpError> {
  const { content, isError, structuredContent, _meta } = result
  if (isError) {
    const texts = content.flatMap((item) => (item.type === "text" && item.text.trim() ? [item.text] : []))
    return Effect.fail(new McpError({ message: withoutErrorCode(texts.join("\n\n")) || "MCP tool returned an error" }))
  }
  const isOnlyStructured = content.length === 0 && isRecord(structuredContent)
  return Effect.succeed({
    ...result,
    ...(isOnlyStructured && { content: [{ type: "text", text: JSON.stringify(structuredContent) }] }),
    ...(_meta !== undefined && { metadata: _meta })
  })
}
