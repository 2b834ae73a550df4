// The client of one language server for one root folder.

import { Effect, type PlatformError } from "effect"
import type { Launch } from "#server/lsp/catalog/definition.ts"
import { connect, type Connection } from "#server/lsp/client/connection.ts"
import { makeDiagnostics, type WaitMode } from "#server/lsp/client/diagnostics.ts"
import { makeDocuments, type OpenDocument } from "#server/lsp/client/documents.ts"
import { initializeConnection } from "#server/lsp/client/handshake.ts"
import type { Diagnostic } from "#server/lsp/diagnostic.ts"

export interface LSPClient extends Pick<Connection, "request" | "failWhenLost"> {
  /**
   * Sends the file's current text to the server. With a mode, it returns once the file's diagnostics are up to date, or
   * after a timeout.
   */
  readonly touch: (path: string, mode?: WaitMode) => Effect.Effect<void, PlatformError.PlatformError>
  /** The same path can occur twice. */
  readonly diagnostics: () => Effect.Effect<readonly (readonly [path: string, readonly Diagnostic[]])[]>
}

/** Starts the server and initializes the connection. Closing the scope stops the server. */
const create = Effect.fn("LSPClient.create")(function* (serverID: string, root: string, launch: Launch) {
  const connection = yield* connect(launch.command, root, launch.env)
  const files = new Map<string, OpenDocument>()
  const diagnostics = yield* makeDiagnostics(serverID, connection, files)
  const server = yield* initializeConnection(connection, root, launch.initialization)
  const { isIncremental, staticPullDiagnostics, hasCompiler, watchesFiles } = server
  if (staticPullDiagnostics) diagnostics.registerStatic(staticPullDiagnostics)
  const unwatchedFolder = watchesFiles ? undefined : root
  const documents = yield* makeDocuments({
    connection,
    files,
    isIncremental,
    unwatchedFolder,
    forget: diagnostics.forget
  })

  const client: LSPClient = {
    request: connection.request,
    failWhenLost: connection.failWhenLost,
    touch: Effect.fnUntraced(function* (path, mode) {
      if (mode === undefined) return void (yield* documents.open(path))
      // The file's diagnostics depend on the files that it refers to, so those are updated first.
      yield* documents.refresh(path)
      const version = yield* documents.open(path)
      yield* diagnostics.waitForDiagnostics({ path, version, mode, after: Date.now(), hasCompiler })
    }),
    diagnostics: () => Effect.map(documents.refresh(), diagnostics.all)
  }
  return client
})

export const LSPClient = { create }
