/*
 * Tests editsBetween against a local service instead of comparing operations one by one. Each case
 * proposes the edits as one batch, accepts it and compares the file with the written text; the
 * number of operations shows how finely the change was split.
 */
import { expect, test } from "vitest"
import * as z from "zod/mini"
import { latexOperationsSchema } from "#desktop/cloud/latex/native-schema.ts"
import { editsBetween } from "#desktop/plugin/tool/latex/rewrite.ts"
import { openLocal } from "#test/local/services.ts"

/**
 * The first character takes two UTF-16 units but is one code point, so offsets counted in units
 * would be wrong behind it.
 */
const PAPER = "𝑥 引言。第一句。第二句。\n\n\\section{方法}\n方法甲。方法乙。\n结论。"
/**
 * Each of the 60 paragraphs changes, and the changes must be merged into 20 operations.
 */
const LONG = Array.from({ length: 60 }, (_, index) => `第${index}段。\n\n`).join("")

test.for<[name: string, stored: string, written: string, proposals: number]>([
  ["a shortened paper", PAPER, "𝑥 引言。\n\n\\section{方法}\n方法乙。\n", 3],
  [
    "sentences put in and changed",
    PAPER,
    `新。${PAPER.replace("第二句", "第2句，").replace("甲。", "甲。新。")}\n尾`,
    4
  ],
  ["whole lines put in", PAPER, PAPER.replace("\\section", "新段。\n\n\\section"), 1],
  ["all new", PAPER, "别的内容", 1],
  ["nothing left", PAPER, "", 1],
  ["an empty file", "", "正文\n", 1],
  ["CR LF", "甲。\r\n乙。\r\n", "甲。\n丙。\n丁。\n", 2],
  ["more changes than a request holds", LONG, LONG.replaceAll("段", "节"), 20],
  ["the same text", PAPER, PAPER, 0]
])("%s: the proposed edits, accepted together, result in the new text", async ([, stored, written, proposals]) => {
  const project = await (await openLocal()).createProject({ "a.tex": stored })
  const operations = editsBetween({ path: "a.tex", expected_version: 1 }, stored, written)
  expect(operations).toHaveLength(proposals)
  if (proposals > 0) {
    latexOperationsSchema.parse(operations)
    const receipt = await project.call("POST", "/native-tools", { operations })
    const { batch_id } = z.object({ batch_id: z.string() }).parse(receipt.body)
    // Proposing alone must leave the file as it was.
    expect((await project.read("a.tex")).content).toBe(stored)
    await project.call("POST", "/pending-edits/accept", { batch_id })
  }
  // The CR LF case is written with "\n" but stored with "\r\n".
  expect((await project.read("a.tex")).content.replaceAll("\r", "")).toBe(written)
})
