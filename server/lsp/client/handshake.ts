// Initializes a connection, and answers the requests that servers send during it.

import { basename } from "node:path"
import { Effect } from "effect"
import type { JsonRecord } from "#common/json.ts"
import type { Connection } from "#server/lsp/client/connection.ts"
import { fieldsOf, recordsIn, uriOf } from "#server/lsp/client/protocol.ts"
import { compilerCommand } from "#server/lsp/client/typescript.ts"

const TEXT_DOCUMENT_SYNC_INCREMENTAL = 2

const capabilities = {
  general: { positionEncodings: ["utf-16"] },
  window: { workDoneProgress: true },
  workspace: { configuration: true, workspaceFolders: true, didChangeWatchedFiles: {}, symbol: {} },
  textDocument: {
    synchronization: {},
    publishDiagnostics: { versionSupport: true },
    diagnostic: { dynamicRegistration: true, relatedDocumentSupport: true },
    definition: {},
    references: {},
    implementation: {},
    hover: { contentFormat: ["markdown", "plaintext"] },
    documentSymbol: { hierarchicalDocumentSymbolSupport: true },
    callHierarchy: {}
  }
}

/** Returns the server's capabilities. */
export const initializeConnection = Effect.fnUntraced(function* (
  connection: Connection,
  root: string,
  options?: JsonRecord
) {
  const workspaceFolders = [{ name: basename(root), uri: uriOf(root) }]
  connection.on("workspace/workspaceFolders", () => workspaceFolders)
  connection.on("workspace/configuration", (params) =>
    recordsIn(fieldsOf(params)["items"]).map(({ section }) => settingsOf(options, section))
  )
  for (const method of [
    "window/workDoneProgress/create",
    "window/showMessageRequest",
    "workspace/diagnostic/refresh"
  ]) {
    connection.on(method, () => null)
  }

  // The server for YAML asks for the schema that a text names. This one allows everything.
  connection.on("vscode/content", () => "{}")

  const response = yield* connection.request(
    "initialize",
    {
      processId: process.pid,
      clientInfo: { name: "kestrune" },
      rootUri: uriOf(root),
      workspaceFolders,
      initializationOptions: options,
      capabilities
    },
    "45 seconds"
  )
  connection.notify("initialized", {})
  // Otherwise it would fetch any address, and the assistant can write the user's text into one.
  if (options?.["yaml"] !== undefined) connection.notify("yaml/registerContentRequest", {})
  // Some servers request their settings only after this notification.
  if (options !== undefined) connection.notify("workspace/didChangeConfiguration", { settings: options })

  const { serverInfo, capabilities: offered } = fieldsOf(response)
  const { textDocumentSync: sync, diagnosticProvider, executeCommandProvider } = fieldsOf(offered)
  const { commands } = fieldsOf(executeCommandProvider)
  return {
    isIncremental: (fieldsOf(sync)["change"] ?? sync) === TEXT_DOCUMENT_SYNC_INCREMENTAL,
    staticPullDiagnostics: diagnosticProvider ? fieldsOf(diagnosticProvider) : undefined,
    hasCompiler: Array.isArray(commands) && commands.includes(compilerCommand),
    // On Linux, TypeScript 7 leaves this to the client.
    watchesFiles: fieldsOf(serverInfo)["name"] !== "typescript"
  }
})

/**
 * Initialization options also serve as settings. For a top-level section that they don't contain, all options are
 * returned, because some have no section, such as `pythonPath`.
 */
function settingsOf(options: JsonRecord = {}, section: unknown) {
  const names = typeof section === "string" ? section.split(".") : []
  return names.reduce<unknown>((value, name) => fieldsOf(value)[name], options) ?? (names.length > 1 ? null : options)
}
