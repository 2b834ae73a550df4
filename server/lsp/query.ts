// The queries about code that language servers can answer.

import { Effect } from "effect"
import type { LSPClient } from "#server/lsp/client/client.ts"
import { uriOf } from "#server/lsp/client/protocol.ts"
import type { Position } from "#server/lsp/diagnostic.ts"
import type { LSPError } from "#server/lsp/error.ts"

interface Place extends Position {
  readonly file: string
}

type Question = (client: LSPClient) => Effect.Effect<readonly unknown[], LSPError>

/** Servers return a list, a single item or null. */
const ask =
  (method: string, params: object): Question =>
  (client) =>
    Effect.map(client.request(method, params, "8 seconds"), (response) => [response ?? []].flat())

const atPosition =
  (method: string, extraParams?: object) =>
  ({ file, line, character }: Place) =>
    ask(`textDocument/${method}`, { textDocument: { uri: uriOf(file) }, position: { line, character }, ...extraParams })

const prepareCallHierarchy = atPosition("prepareCallHierarchy")

/** Calls are requested for the items that the server has found at this position. */
const calls =
  (method: string) =>
  (place: Place): Question =>
  (client) =>
    prepareCallHierarchy(place)(client).pipe(
      Effect.flatMap(Effect.forEach((item) => ask(`callHierarchy/${method}`, { item })(client))),
      Effect.map((lists) => lists.flat())
    )

export const questions = {
  definition: atPosition("definition"),
  references: atPosition("references", { context: { includeDeclaration: true } }),
  hover: atPosition("hover"),
  implementation: atPosition("implementation"),
  prepareCallHierarchy,
  incomingCalls: calls("incomingCalls"),
  outgoingCalls: calls("outgoingCalls"),
  documentSymbol: ({ file }: Place) => ask("textDocument/documentSymbol", { textDocument: { uri: uriOf(file) } }),
  workspaceSymbol: ({ query = "" }: { readonly query?: string }) => ask("workspace/symbol", { query })
}

/** Only "workspaceSymbol" uses `query`. Without it, all symbols are returned. */
export interface Query extends Place {
  readonly kind: keyof typeof questions
  readonly query?: string
}
