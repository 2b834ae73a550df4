// Configuration of language servers and MCP servers.

import { Schema } from "effect"
import { optional, positiveInt, text, textMap, texts } from "#common/records/config/value.ts"
import { JsonRecord } from "#common/records/json-schema.ts"

export const builtinServerIds = [
  "deno",
  "typescript",
  "vue",
  "eslint",
  "oxlint",
  "biome",
  "gopls",
  "ruby-lsp",
  "ty",
  "pyright",
  "elixir-ls",
  "zls",
  "csharp",
  "razor",
  "fsharp",
  "sourcekit-lsp",
  "rust",
  "clangd",
  "svelte",
  "astro",
  "jdtls",
  "kotlin-ls",
  "yaml-ls",
  "lua-ls",
  "php intelephense",
  "prisma",
  "dart",
  "ocaml-lsp",
  "bash",
  "terraform",
  "texlab",
  "dockerfile",
  "gleam",
  "clojure-lsp",
  "nixd",
  "tinymist",
  "haskell-language-server",
  "julials"
] as const
export type BuiltinServerId = (typeof builtinServerIds)[number]

export const LspServerEntry = Schema.Union([
  Schema.Struct({
    command: texts,
    extensions: optional(texts),
    disabled: optional(Schema.Boolean),
    env: optional(textMap),
    initialization: optional(JsonRecord)
  }),
  Schema.Struct({ disabled: Schema.Literal(true) })
])

const requiresExtensionsForCustomServers = Schema.makeFilter(
  (servers: Readonly<Record<string, typeof LspServerEntry.Type>>) =>
    Object.entries(servers).every(
      ([id, server]) =>
        server.disabled === true || builtinServerIds.some((known) => known === id) || "extensions" in server
    ) || "For custom LSP servers, 'extensions' array is required."
)

export const LspConfig = Schema.Union([
  Schema.Boolean,
  Schema.Record(text, LspServerEntry).check(requiresExtensionsForCustomServers)
])

const connectionFields = <const Type extends string>(type: Type) => ({
  type: Schema.Literal(type).annotateKey({ description: "Type of MCP server connection" }),
  enabled: optional(Schema.Boolean, "Enable or disable the MCP server on startup"),
  timeout: optional(
    positiveInt,
    "Timeout in ms for MCP server requests. By default, a call has 60000 (a minute), and everything else 5000."
  )
})

const McpLocalConfig = Schema.Struct({
  ...connectionFields("local"),
  command: texts.annotateKey({ description: "Command and arguments to run the MCP server" }),
  cwd: optional(
    text,
    "Working directory for the MCP server process. Relative paths resolve from the workspace directory."
  ),
  environment: optional(textMap, "Environment variables to set when running the MCP server")
}).annotate({ identifier: "McpLocalConfig" })
export type McpLocalConfig = typeof McpLocalConfig.Type

const McpOAuthConfig = Schema.Struct({
  clientId: optional(
    text,
    "OAuth client ID. If not provided, dynamic client registration (RFC 7591) will be attempted."
  ),
  clientSecret: optional(text, "OAuth client secret (if required by the authorization server)"),
  scope: optional(text, "OAuth scopes to request during authorization"),
  callbackPort: optional(
    Schema.Int.check(Schema.isBetween({ minimum: 1, maximum: 65_535 })),
    "Port for the local OAuth callback server (default: 19876). Shorthand for redirectUri when only the port needs changing. Ignored if redirectUri is set."
  ),
  redirectUri: optional(text, "OAuth redirect URI (default: http://127.0.0.1:19876/mcp/oauth/callback).")
}).annotate({ identifier: "McpOAuthConfig" })
export type McpOAuthConfig = typeof McpOAuthConfig.Type

const McpRemoteConfig = Schema.Struct({
  ...connectionFields("remote"),
  url: text.annotateKey({ description: "URL of the remote MCP server" }),
  headers: optional(textMap, "Headers to send with the request"),
  oauth: optional(
    Schema.Union([McpOAuthConfig, Schema.Literal(false)]),
    "OAuth authentication configuration for the MCP server. Set to false to disable OAuth auto-detection."
  )
}).annotate({ identifier: "McpRemoteConfig" })
export type McpRemoteConfig = typeof McpRemoteConfig.Type

export const McpConfig = Schema.Union([McpLocalConfig, McpRemoteConfig])
export type McpConfig = typeof McpConfig.Type

/** An entry without a type can only enable or disable a server that another source defines. */
export const McpEntry = Schema.Union([
  McpLocalConfig,
  McpRemoteConfig,
  Schema.Struct({ type: optional(Schema.Never), enabled: optional(Schema.Boolean) })
])
