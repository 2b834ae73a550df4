/*
 * Checks writingSelectionInput with one valid block and with variations of it that break its
 * rules. A refusal is expected as undefined, an accepted selection as a context with the trimmed
 * instruction. The emoji in the sample text takes two UTF-16 units but one code point, so offsets
 * counted in units would not match.
 */
import { expect, test } from "vitest"
import { writingSelectionInput } from "#desktop/workbench/writing-page/selection/request.ts"

const block = (more: object = {}) => ({
  block_id: "b",
  block_text: "a😀b",
  text: "😀",
  char_start: 1,
  char_end: 2,
  ...more
})
/**
 * The selection is spread last, so a case can replace the document's id. An instruction of null is
 * passed on, whereas undefined gets the default.
 */
const read = (selection: object, instruction: unknown = " 翻译 ") =>
  writingSelectionInput({ instruction, selection: { documentId: "d", ...selection } }, "d", "2026")
const blocks = (count: number, more: object = {}) => ({ blocks: Array.from({ length: count }, () => block(more)) })
/**
 * padEnd counts UTF-16 units, so the text has 4,000 of them and 50 blocks reach the limit of
 * 200,000 exactly. The refused case below has one more: 49 × 4,000 + 4,001 = 200,001.
 */
const long = { block_text: "a😀".padEnd(4000, "字") }

test("the offsets of a selection count code points, and the texts of its blocks are joined", () => {
  const { text, ...rest } = block()
  const read1 = { ...rest, selected_text: text }
  expect(read(block())).toEqual({
    action: "翻译",
    context: { documentID: "d", updatedAt: "2026", blocks: [read1], selection: "😀" }
  })
  expect(read({ ...block(), blocks: [] })?.context.blocks).toEqual([read1])
  expect(read(blocks(2))?.context.selection).toBe("😀\n😀")
})

test.each<[string, object, unknown?]>([
  ["another document's", { ...block(), documentId: "e" }],
  ["longer than its text", block({ char_end: 3 })],
  ["beyond the end of its block", block({ text: "b", char_start: 2, char_end: 4 })],
  ["empty", block({ text: "", char_end: 1 })],
  ["only blank", block({ block_text: "a  b", text: " " })],
  ["with a fractional offset", block({ char_start: 1.5 })],
  ["without a block id", block({ block_id: "" })],
  ["of 51 blocks", blocks(51)],
  [
    "longer than 200,000 units in all",
    { blocks: [...blocks(50, long).blocks.slice(1), block({ block_text: `${long.block_text}字` })] }
  ],
  ["with a blank instruction", block(), "  "],
  ["with too long an instruction", block(), "字".repeat(10_001)],
  ["with no instruction", block(), null]
])("an invalid selection is refused: %s", (_, selection, instruction) => {
  expect(read(selection, instruction)).toBeUndefined()
})

test("a selection of the maximum size is accepted", () => {
  expect(read(blocks(50, long), "字".repeat(10_000))?.context.blocks).toHaveLength(50)
})
