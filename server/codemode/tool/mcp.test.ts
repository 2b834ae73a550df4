/*
 * Checks how tool keys are split into server and tool name, and how the content of a result
 * becomes one value for the script plus a list of collected files.
 */
import { expect, it } from "vitest"
import { groupByServer, projectMcpResult } from "#server/codemode/tool/mcp.ts"
import type { McpResult, McpTool } from "#server/mcp/catalog.ts"
import type { Attachment } from "#server/tool/tool.ts"

// "git_hub_search" starts with both "git_" and "git_hub_", and the longer name wins. "other" isn't
// a given namespace, so the part before the first underscore is used, and "alone" has no
// underscore and serves as both names. The result follows the sorted keys, not the input.
it("assigns each tool to the server whose name its key starts with", () => {
  const keys = ["git_log", "alone", "git_hub_search", "other_find_page"]
  const tools = Object.fromEntries(keys.map((key) => [key, {} as McpTool]))
  const found = groupByServer(tools, ["git", "git_hub"]).map(({ server, local }) => `${server}.${local}`)
  expect(found).toEqual(["alone.alone", "git_hub.search", "git.log", "other.find_page"])
})

const text = (text: string) => ({ type: "text" as const, text })
const image = { type: "image" as const, mimeType: "image/png", data: "AA==" }
const pdf = {
  type: "resource" as const,
  resource: { uri: "lib://papers/论文.pdf", mimeType: "application/pdf", blob: "AA==" }
}
const link = { type: "resource_link" as const, name: "论文", uri: "lib://1" }

// The number is the count of collected files. The bracketed note appears only if there is no text,
// and says "files" as soon as one isn't an image.
it.each<[McpResult["content"], unknown, number]>([
  [[text("一"), image, link], "一\n论文: lib://1", 1],
  [[image], "[1 image attached to the result]", 1],
  [[image, image], "[2 images attached to the result]", 2],
  [[image, pdf], "[2 files attached to the result]", 2],
  [[], null, 0]
])("converts a result to a value (%#)", (content, value, count) => {
  const files: Attachment[] = []
  expect(projectMcpResult({ content }, (file) => files.push(file))).toEqual(value)
  expect(files).toHaveLength(count)
})

// The text "{}" is dropped, but the file is still collected, named after the last part of its URI.
it("prefers structured data to text, and keeps files with their names", () => {
  const files: Attachment[] = []
  const answer = { content: [text("{}"), pdf], structuredContent: { year: 1921 } }
  expect(projectMcpResult(answer, (file) => files.push(file))).toEqual({ year: 1921 })
  expect(files).toEqual([
    { type: "file", mime: "application/pdf", url: "data:application/pdf;base64,AA==", filename: "论文.pdf" }
  ])
})
