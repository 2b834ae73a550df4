/*
 * Checks one oversized answer against the limits of knowledgeResults. Of 30 rows the first 20 are
 * read, and the one with only an id is dropped, which leaves 19. The total of 2.5 isn't an
 * integer, so 30 is reported.
 */
import { expect, test } from "vitest"
import { knowledgeResults } from "#renderer/workbench/tool/announce/knowledge.ts"

test("at most 20 passages are returned, each with its known metadata", () => {
  const passage = {
    doc_name: " 甲 ",
    abstract: "长".repeat(13_000),
    author: ["周岚", " ", "何一舟"],
    kb_name: "文献",
    year: 2023
  }
  const found = knowledgeResults(
    { items: [{ id: 1 }, passage, ...Array(28).fill({ title: "乙" })], total: 2.5 },
    " 绿地 "
  )
  expect([found?.query, found?.total, found?.items.length]).toEqual(["绿地", 30, 19])
  expect(found?.items[0]).toEqual({
    title: "甲",
    excerpt: "长".repeat(12_000),
    truncated: true,
    author: "周岚, 何一舟",
    source: "文献",
    year: "2023",
    identifier: ""
  })
  expect(knowledgeResults("没有列表", "")).toBeUndefined()
})
