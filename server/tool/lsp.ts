// The tool that queries language servers.

import { Effect, Schema, Struct } from "effect"
import { LSP, noServerMessage } from "#server/lsp/lsp.ts"
import type { Query } from "#server/lsp/query.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { currentInstance } from "#server/runtime/instance/instance.ts"
import { ToolCallError } from "#server/tool/call-error.ts"
import { define } from "#server/tool/define.ts"
import { absolutePath, projectPath } from "#server/tool/external-directory.ts"
import { askFile } from "#server/tool/file/rules.ts"
import type { ToolContext } from "#server/tool/tool.ts"

/**
 * The model reads this text. Its last sentence is needed because `execute` converts only the
 * position of the call, and passes the result on as it came.
 */
const description = `Asks the language server of a file about its code. It knows what a name means, where a search only finds its letters.

- goToDefinition, findReferences, goToImplementation, hover (type and documentation): of the symbol at the position.
- prepareCallHierarchy, incomingCalls, outgoingCalls: the function at the position, those that call it, those that it calls.
- documentSymbol: all symbols of the file. workspaceSymbol: the symbols of the project that match query; name any file of the language. Give 1 for line and character.

Lines and characters count from 1 in the call, but from 0 in the answer.`

/**
 * Maps the names offered to the model to the kinds of query. The keys also feed the schema below,
 * so an entry added here is offered at once, and `satisfies` rejects a value that isn't a kind of
 * `Query`.
 */
const operations = {
  goToDefinition: "definition",
  findReferences: "references",
  hover: "hover",
  documentSymbol: "documentSymbol",
  workspaceSymbol: "workspaceSymbol",
  goToImplementation: "implementation",
  prepareCallHierarchy: "prepareCallHierarchy",
  incomingCalls: "incomingCalls",
  outgoingCalls: "outgoingCalls"
} satisfies Record<string, Query["kind"]>

/**
 * Refusing 0 here ensures that subtracting 1 in `execute` can't give a negative position.
 */
const countedFromOne = (description: string) =>
  Schema.Int.check(Schema.isGreaterThanOrEqualTo(1)).annotate({ description })

/**
 * `line` and `character` are required even for the operations that search no position, which is
 * why the description tells the model to give 1 for them.
 */
const parameters = Schema.Struct({
  operation: Schema.Literals(Struct.keys(operations)).annotate({ description: "The LSP operation to perform" }),
  filePath: Schema.String.annotate({ description: "The absolute or relative path to the file" }),
  line: countedFromOne("The line number (1-based, as shown in editors)"),
  character: countedFromOne("The character offset (1-based, as shown in editors)"),
  query: Schema.optionalKey(
    Schema.String.annotate({ description: "Search query for workspaceSymbol. Empty string requests all symbols." })
  )
})

export const LspTool = define(
  "lsp",
  Effect.gen(function* () {
    const fs = yield* FSUtil
    const lsp = yield* LSP
    return {
      description,
      parameters,
      execute: Effect.fnUntraced(function* (args: typeof parameters.Type, context: ToolContext) {
        const { operation, line, character, query = "" } = args
        const instance = yield* currentInstance
        const file = absolutePath(instance.directory, args.filePath)
        const name = projectPath(instance, file)
        // `detail` goes into the title, the other fields into the permission request. Each shows
        // only what the operation uses: "main.py:3:12" for a definition, the name alone for the
        // symbols of a file, and neither file nor position for a search of the project.
        const { detail, ...queryFields } =
          operation === "workspaceSymbol"
            ? { detail: "" }
            : operation === "documentSymbol"
              ? { detail: name, filePath: file }
              : { detail: `${name}:${line}:${character}`, filePath: file, line, character }

        // Symbols reveal the content of a file, so they need the permission to read it.
        const found = yield* askFile(context, fs, file)
        yield* context.ask({
          permission: "lsp",
          patterns: ["*"],
          always: ["*"],
          metadata: { operation, ...queryFields }
        })
        // Comes after both permission requests, so a missing file doesn't skip the `lsp` one. It
        // also precedes the check for a server, so the model learns of a wrong path first.
        if (!found) return yield* new ToolCallError({ reason: "notFound", message: `File not found: ${file}` })
        if (!(yield* lsp.hasClients(file)))
          return yield* new ToolCallError({ reason: "notSetUp", message: noServerMessage })

        // Has to finish before the query is sent, because the query refers to this file.
        yield* lsp.touchFile(file, "document")
        const position = { file, line: line - 1, character: character - 1 }
        const result = yield* lsp.query({ kind: operations[operation], ...position, query })
        // Without a detail the title would end in a space, which `trimEnd` removes.
        return {
          title: `${operation} ${detail}`.trimEnd(),
          output: result.length === 0 ? `No results found for ${operation}` : JSON.stringify(result, undefined, 2),
          metadata: { result }
        }
      })
    }
  })
)
