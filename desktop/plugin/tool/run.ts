// Turns the table of tools into definitions for the agent server. Every call passes through `run`.

import { randomUUID } from "node:crypto"
import * as z from "zod/mini"
import type { JsonRecord } from "#common/json.ts"
import type { QuorvelClient } from "#desktop/cloud/client.ts"
import { parseInput } from "#desktop/cloud/parse-input.ts"
import { toBoundedJson } from "#desktop/plugin/tool/output.ts"
import {
  PlainOutput,
  requestPermission,
  type Tool,
  type ToolContext,
  type ToolScope
} from "#desktop/plugin/tool/tool.ts"

/**
 * Binds each tool to the client and prefixes its name: `papers` becomes `quorvel_papers`.
 */
export function serverTools(client: QuorvelClient, table: Record<string, Tool>) {
  const definitionOf = (tool: Tool) => ({
    description: tool.description,
    args: tool.args,
    changesFiles: (input: Record<string, unknown>) => tool.savesFile?.(input) ?? false,
    execute: (input: unknown, context: ToolContext) => run(client, tool, input, context)
  })
  return Object.fromEntries(Object.entries(table).map(([name, tool]) => [`quorvel_${name}`, definitionOf(tool)]))
}

async function run(client: QuorvelClient, tool: Tool, input: unknown, context: ToolContext) {
  // The strict object also refuses unknown arguments. This comes first, so a bad call neither
  // reaches the service nor bothers the user with a question.
  const args = parseInput(z.strictObject(tool.args), input, "工具参数不符合要求，未执行任何操作")
  // Read once for each call, so that all requests made with `options` name the same account.
  const { userID } = await client.status()
  let published: JsonRecord = {}
  const scope: ToolScope = {
    client,
    context,
    requestID: randomUUID(),
    options: { userID, signal: context.abort },
    publish(metadata) {
      // Merges top-level keys only: a second `quorvel_scholar` replaces the first, while other
      // keys stay.
      published = { ...published, ...metadata }
      void context.metadata({ metadata: published })
    }
  }

  if (tool.ask) {
    await requestPermission(context, await tool.ask(args, scope))
  }
  // The user may abort while the permission question is open. Without this check the tool would
  // still start.
  context.abort.throwIfAborted()
  const answer = await tool.call(args, scope)
  // `published` is read after the call has ended, so it contains all that the tool published
  // meanwhile.
  return {
    ...(answer instanceof PlainOutput ? plainResult(answer) : { output: toBoundedJson(answer) }),
    metadata: published
  }
}

const plainResult = ({ output, image }: PlainOutput) => ({
  output,
  ...(image && { attachments: [{ mime: "image/png", url: image, filename: "网页.png" }] })
})
