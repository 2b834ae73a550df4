// Requests diagnostics from the TypeScript server with a command. The server doesn't support pull diagnostics and
// pushes nothing for files without errors, so waiting for a push would time out after every correct edit.

import { Effect } from "effect"
import type { JsonRecord } from "#common/json.ts"
import type { Connection } from "#server/lsp/client/connection.ts"
import { diagnosticsIn, fieldsOf, recordsIn, uriOf } from "#server/lsp/client/protocol.ts"
import { LSPError } from "#server/lsp/error.ts"

export const compilerCommand = "typescript.tsserverRequest"

export const askCompiler = Effect.fnUntraced(function* (connection: Connection, path: string) {
  const found: JsonRecord[] = []
  for (const question of ["syntacticDiagnosticsSync", "semanticDiagnosticsSync"]) {
    const params = { command: compilerCommand, arguments: [question, { file: uriOf(path) }] }
    const { body } = fieldsOf(yield* connection.request("workspace/executeCommand", params, "10 seconds"))
    if (!Array.isArray(body)) return yield* new LSPError({ message: `The compiler did not answer "${question}".` })
    found.push(...recordsIn(body))
  }
  return diagnosticsIn(found.map(toDiagnostic))
})

const toDiagnostic = ({ start, end, text, code, category }: JsonRecord) => ({
  range: { start: toPosition(start), end: toPosition(end) },
  severity: category === "error" ? 1 : 2,
  code,
  source: "typescript",
  message: text
})

/** The compiler's lines and columns start at 1. */
function toPosition(position: unknown) {
  const { line = 1, offset = 1 } = fieldsOf(position)
  return { line: Number(line) - 1, character: Number(offset) - 1 }
}
