// Provides the tools of MCP servers to scripts: one namespace for each server, and plain values as results.

import { basename } from "node:path/posix"
import type { Effect } from "effect"
import type { JsonRecord } from "#common/json.ts"
import { makeToolDefinition, type ToolTree } from "#server/codemode/tool/tree.ts"
import { describeLink, type McpResult, type McpTool } from "#server/mcp/catalog.ts"
import { attachedFile } from "#server/tool/mcp/content.ts"
import type { Attachment } from "#server/tool/tool.ts"

export interface CatalogEntry {
  readonly key: string
  /** The server's namespace, and the tool's name in it. */
  readonly server: string
  readonly local: string
  readonly tool: McpTool
}

/**
 * Assigns each tool to the server whose name its key starts with. One name can be the beginning of another, so the
 * longest match is used.
 */
export function groupByServer(
  tools: Readonly<Record<string, McpTool>>,
  namespaces: readonly string[]
): readonly CatalogEntry[] {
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
  entries: readonly CatalogEntry[],
  run: (entry: CatalogEntry, input: JsonRecord) => Effect.Effect<unknown, unknown>
): ToolTree {
  const definition = (entry: CatalogEntry) => {
    const { inputSchema, outputSchema } = entry.tool.def
    return makeToolDefinition({
      description: entry.tool.description,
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

/**
 * Converts a tool's result to a value for the script. Files are collected separately, and attached to the script's
 * result.
 */
export function projectMcpResult(
  { content, structuredContent }: McpResult,
  collect: (attachment: Attachment) => void
): unknown {
  const texts: string[] = []
  const files: Attachment[] = []
  for (const item of content) {
    if (item.type === "text") texts.push(item.text)
    else if (item.type === "image" || item.type === "audio") files.push(attachedFile(item.mimeType, item.data))
    else if (item.type === "resource_link") texts.push(describeLink(item))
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
