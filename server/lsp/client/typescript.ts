// The TypeScript server pushes nothing while a file stays free of errors, and takes no pulls. So that a good write need
// not wait for the time limit, its compiler is asked through a command.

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

/** The compiler counts from 1. */
function toPosition(place: unknown) {
  const { line = 1, offset = 1 } = fieldsOf(place)
  return { line: Number(line) - 1, character: Number(offset) - 1 }
}
