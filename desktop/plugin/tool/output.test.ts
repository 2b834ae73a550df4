/*
 * Feeds `toBoundedJson` four oversized values and checks that each result parses, keeps its first
 * content and fills at least nine tenths of the limit.
 */
import { expect, test } from "vitest"
import { MAX_OUTPUT_BYTES, toBoundedJson } from "#desktop/plugin/tool/output.ts"

const rows = Array.from({ length: 5000 }, (_, index) => ({ path: `章节/${index}.tex` }))

test.each<[string, unknown, object]>([
  ["a long text", { content: `a${"𝑥".repeat(50_000)}`, version: 7 }, { version: 7 }],
  ["a long list in a record", { ok: true, results: [{ files: rows }] }, { ok: true }],
  ["a bare list", rows, { items: expect.arrayContaining([rows[0]]) }],
  ["a bare text", "日志\n".repeat(50_000), { text: expect.stringMatching(/^日志/) }]
])("%s is shortened to the limit, stays JSON and says that it was truncated", (_, value, kept) => {
  const text = toBoundedJson(value)
  expect(Buffer.byteLength(text)).toBeLessThanOrEqual(MAX_OUTPUT_BYTES)
  expect(Buffer.byteLength(text)).toBeGreaterThan(MAX_OUTPUT_BYTES * 0.9)
  expect(text).not.toContain("\\ud835")
  expect(JSON.parse(text)).toMatchObject({ ...kept, truncated: true })
})
