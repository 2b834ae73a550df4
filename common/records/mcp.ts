// The state of MCP servers (Model Context Protocol), as the pages receive it.

import { Schema } from "effect"

const text = Schema.String
const status = <const Name extends string>(name: Name) => ({ status: Schema.Literal(name) })

/** Set if the server was started in an empty folder, because the user hasn't trusted the open one. */
const isOutsideFolder = Schema.optionalKey(Schema.Literal(true))

export const McpStatus = Schema.Union([
  Schema.Struct({ ...status("connected"), isOutsideFolder }),
  /** Only returned by requests that don't wait until the servers are connected. */
  Schema.Struct(status("pending")),
  Schema.Struct(status("disabled")),
  Schema.Struct({
    ...status("failed"),
    error: text,
    isOutsideFolder,
    /** Set if the server would run a program from a folder that the user hasn't trusted. */
    waitsForTrust: Schema.optionalKey(Schema.Literal(true))
  }),
  Schema.Struct(status("needs_auth")),
  Schema.Struct({ ...status("needs_client_registration"), error: text })
]).annotate({ identifier: "MCPStatus" })
export type McpStatus = typeof McpStatus.Type

export const McpResource = Schema.Struct({
  /** The name of the MCP server. */
  client: text,
  name: text,
  uri: text,
  description: Schema.optional(text),
  mimeType: Schema.optional(text)
}).annotate({ identifier: "McpResource" })
export type McpResource = typeof McpResource.Type

export const McpStatusMap = Schema.Record(text, McpStatus)
export type McpStatusMap = typeof McpStatusMap.Type

export const McpAuthStart = Schema.Struct({
  /** Empty if the server needs no sign-in. */
  authorizationUrl: text,
  oauthState: text
}).annotate({ identifier: "McpAuthStart" })
export type McpAuthStart = typeof McpAuthStart.Type
