// The tools of MCP servers as scripts know them: a namespace for each server, and answers that are plain values.

import { basename } from "node:path/posix"
import type { Effect } from "effect"
import type { JsonRecord } from "#common/json.ts"
import { makeToolDefinition, type ToolTree } from "#server/codemode/tool/tree.ts"
import type { McpResult, McpTool } from "#server/mcp/catalog.ts"
import { attachedFile } from "#server/tool/mcp/content.ts"
import type { Attachment } from "#server/tool/tool.ts"

export interface CatalogueEntry {
  readonly key: string
  /** The namespace of its server, and its name therein. */
  readonly server: string
  readonly local: string
  readonly tool: McpTool
}

/** The namespaces are names of servers as they stand in keys, where one may be the beginning of another. */
export function groupByServer(
  tools: Readonly<Record<string, McpTool>>,
  namespaces: readonly string[]
): readonly CatalogueEntry[] {
  const longestFirst = namespaces.toSorted((one, other) => other.length - one.length)
  const serverOf = (key: string) =>
    longestFirst.find((namespace) => key.startsWith(`${namespace}_`)) ?? key.split("_", 1)[0]!
  const entries = Object.entries(tools)
    .toSorted(([one], [other]) => one.localeCompare(other))
    .map(([key, tool]) => {
      const server = serverOf(key)
      return { key, server, local: key.startsWith(`${server}_`) ? key.slice(server.length + 1) : key, tool }
    })
  return [...Map.groupBy(entries, ({ server }) => server).values()].flat()
}

export function toolTree(
  entries: readonly CatalogueEntry[],
  run: (entry: CatalogueEntry, input: JsonRecord) => Effect.Effect<unknown, unknown>
): ToolTree {
  const definition = (entry: CatalogueEntry) => {
    const { description = "", inputSchema, outputSchema } = entry.tool.def
    return makeToolDefinition({
      description,
      input: inputSchema,
      output: outputSchema,
      run: (input: JsonRecord) => run(entry, input)
    })
  }
  const namespaces = Map.groupBy(entries, ({ server }) => server)
  return Object.fromEntries(
    Array.from(namespaces, ([server, tools]) => [
      server,
      Object.fromEntries(tools.map((entry) => [entry.local, definition(entry)]))
    ])
  )
}

/** What the script gets of an answer. Files go to the model, around the script. */
export function projectMcpResult(
  { content, structuredContent }: McpResult,
  collect: (attachment: Attachment) => void
): unknown {
  const texts: string[] = []
  const files: Attachment[] = []
  for (const item of content) {
    if (item.type === "text") texts.push(item.text)
    else if (item.type === "image" || item.type === "audio") files.push(attachedFile(item.mimeType, item.data))
    else if (item.type === "resource_link") texts.push(`${item.name}: ${item.uri}`)
    else if ("text" in item.resource) texts.push(item.resource.text)
    else {
      const { uri, mimeType = "application/octet-stream", blob } = item.resource
      files.push({ ...attachedFile(mimeType, blob), filename: basename(uri) })
    }
  }
  files.forEach(collect)
  if (structuredContent !== undefined && structuredContent !== null) return structuredContent
  if (texts.length > 0) return texts.join("\n")
  if (files.length === 0) return null
  const noun = files.every(({ mime }) => mime.startsWith("image/")) ? "image" : "file"
  return `[${files.length} ${noun}${files.length === 1 ? "" : "s"} attached to the result]`
}
