/*
 * Checks how answers of MCP servers become text and attachments, and under which names and
 * patterns their tools ask for permission. The functions are called directly with small literal
 * inputs, so no server is needed.
 */
import { expect, it } from "vitest"
import { convertMcpResult, formatMcpResourceContent } from "#server/tool/mcp/content.ts"
import { mcpToolPermission, permissionNameOf } from "#server/tool/mcp/permission.ts"

const pdf = { uri: "lib://论文", mimeType: "application/pdf", blob: "AAAA" }
const attached = { type: "file", mime: "application/pdf", url: "data:application/pdf;base64,AAAA", filename: pdf.uri }

// `contents` may be a list or a single object, and entries such as null are skipped. Sizes are
// those of the decoded data: "AAA=" holds 2 bytes, and 16 Mi characters of base64 hold 12 MB.
it.each([
  [[], "MCP resource u from lib returned no contents.", []],
  [[null, {}], "[MCP resource content without text or blob: u]", []],
  [pdf, "[Binary MCP resource attached: lib://论文 (application/pdf)]", [attached]],
  [
    [{ blob: "AAA=" }],
    "[Binary MCP resource omitted: u (application/octet-stream, 2 B) is not a supported attachment type]",
    []
  ],
  [
    [{ ...pdf, blob: "A".repeat(16 << 20) }],
    "[Binary MCP resource omitted: lib://论文 (application/pdf, 12 MB) exceeds 10 MB]",
    []
  ]
])("formats the contents of a resource (%#)", (contents, text, attachments) =>
  expect(formatMcpResourceContent("lib", "u", { contents })).toMatchObject({ text, attachments })
)

// The audio item leaves nothing behind, not even an empty paragraph between the two texts.
it("joins the texts of a result and attaches its files", () => {
  const { output, attachments } = convertMcpResult({
    content: [
      { type: "text", text: "一" },
      { type: "resource", resource: pdf },
      { type: "audio", mimeType: "audio/wav", data: "" },
      { type: "resource", resource: { uri: "u", text: "二" } }
    ]
  })
  expect([output, attachments]).toEqual(["一\n\n二", [attached]])
})

// A blank `app` gives way to `appName`, whose asterisk becomes a space and so can't act as a
// wildcard in the pattern. "constructor" is also a property that objects inherit, yet must be
// treated as an unknown action.
it.each([
  ["lab_click", { app: "Word" }, "*"],
  ["open-computer-use_click", { app: " ", appName: "Word*" }, "点击应用界面 · Word "],
  ["open-computer-use_constructor", "Word", "桌面操作：constructor · 桌面应用"]
])("asks for %s with %j as %j", (key, args, pattern) =>
  expect(mcpToolPermission(key, args)).toMatchObject({ permission: key, patterns: [pattern], always: [pattern] })
)

// The last two rows differ only in the rule: one written for the "u1f_" form makes that form count
// instead of the original name.
it.each([
  ["lab_get", "lab_get", "*", "lab_get"],
  ["a_l_get", "a:l_get", "*", "a_l_get"],
  ["u1f_get", "知网_get", "*", "知网_get"],
  ["u1f_get", "知网_get", "u1f_*", "u1f_get"]
])("the tool %s, originally %s, is judged by a rule for %s as %s", (key, originalKey, permission, judged) =>
  expect(permissionNameOf(key, originalKey, [{ permission, pattern: "*", action: "ask" }])).toBe(judged)
)
