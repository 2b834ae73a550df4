// What all tools have in common: their arguments are checked, each call is traced, and a long output is cut.

import { Effect, Schema } from "effect"
import { fromSchema } from "#server/tool/schema.ts"
import { InvalidArgumentsError, type Tool, type ToolContext, type ToolInfo } from "#server/tool/tool.ts"
import { Truncate } from "#server/tool/truncate.ts"

/** Parameters that need no service to be checked. */
type Parameters = Schema.Top & { readonly DecodingServices: never }

/** Declares a built-in tool; the operation makes it, with the services that it needs. */
export const define = <P extends Parameters, R>(
  id: string,
  init: Effect.Effect<ToolInfo<P>, never, R>
): Effect.Effect<Tool, never, R | Truncate> =>
  Effect.gen(function* () {
    const truncate = yield* Truncate
    const info = yield* init
    const decode = Schema.decodeUnknownEffect(info.parameters, { errors: "all" })

    const execute = Effect.fnUntraced(function* (input: unknown, context: ToolContext) {
      const args = yield* decode(input).pipe(
        Effect.mapError(({ message }) => new InvalidArgumentsError({ tool: id, detail: message }))
      )
      const result = yield* info.execute(args, context)
      if ("truncated" in result.metadata) return result

      const { content, ...outcome } = yield* truncate.output(result.output)
      return { ...result, output: content, metadata: { ...result.metadata, ...outcome } }
    })

    return {
      id,
      description: info.description,
      ...(info.lingerMs !== undefined && { lingerMs: info.lingerMs }),
      jsonSchema: info.jsonSchema ?? fromSchema(info.parameters),
      execute: (input, context) =>
        execute(input, context).pipe(
          Effect.withSpan("Tool.execute", { attributes: spanAttributes(id, context) }),
          Effect.orDie
        )
    }
  })

const spanAttributes = (id: string, { sessionID, messageID, callID }: ToolContext) => ({
  "tool.name": id,
  "session.id": sessionID,
  "message.id": messageID,
  ...(callID !== undefined && { "tool.call_id": callID })
})
