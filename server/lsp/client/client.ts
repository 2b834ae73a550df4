// Our end of the connection to one language server for one root.

import { Effect, type PlatformError } from "effect"
import type { Launch } from "#server/lsp/catalog/definition.ts"
import { connect, type Connection } from "#server/lsp/client/connection.ts"
import { makeDocuments, type OpenDocument } from "#server/lsp/client/documents.ts"
import { makeFindings, type WaitMode } from "#server/lsp/client/findings.ts"
import { shakeHands } from "#server/lsp/client/handshake.ts"
import type { Diagnostic } from "#server/lsp/diagnostic.ts"

export interface LSPClient extends Pick<Connection, "request" | "lost"> {
  /** Shows the server the file. With a mode it returns when the file's diagnostics are current, or the time is over. */
  readonly touch: (path: string, mode?: WaitMode) => Effect.Effect<void, PlatformError.PlatformError>
  /** A path may occur twice. */
  readonly diagnostics: () => Effect.Effect<readonly (readonly [path: string, readonly Diagnostic[]])[]>
}

/** Starts the server and shakes hands; it is shut down with the scope. */
const create = Effect.fn("LSPClient.create")(function* (serverID: string, root: string, launch: Launch) {
  const connection = yield* connect(launch.command, root, launch.env)
  const files = new Map<string, OpenDocument>()
  const findings = yield* makeFindings(serverID, connection, files)
  const { isIncremental, hasStaticPullDiagnostics, hasCompiler } = yield* shakeHands(
    connection,
    root,
    launch.initialization
  )
  if (hasStaticPullDiagnostics) findings.registerStatic()
  const documents = yield* makeDocuments({ connection, files, isIncremental, forget: findings.forget })

  const client: LSPClient = {
    request: connection.request,
    lost: connection.lost,
    touch: Effect.fnUntraced(function* (path, mode) {
      if (mode === undefined) return void (yield* documents.open(path))
      // What is wrong with a file depends on those that it refers to.
      yield* documents.refresh(path)
      const version = yield* documents.open(path)
      yield* findings.waitForDiagnostics({ path, version, mode, after: Date.now(), hasCompiler })
    }),
    diagnostics: () => Effect.map(documents.refresh(), findings.all)
  }
  return client
})

export const LSPClient = { create }
