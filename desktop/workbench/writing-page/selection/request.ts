// Validates the selection that a writing page sends with an instruction. The agent will change the text at its offsets.

import * as z from "zod/mini"
import type { WritingSelectionRequest } from "#common/bridge/tabs.ts"
import { recordOf, textOf } from "#common/json.ts"

const MAX_INSTRUCTION_LENGTH = 10_000
const MAX_TEXT_LENGTH = 200_000

const Blocks = z
  .array(
    z.object({
      block_id: z.string().check(z.minLength(1), z.maxLength(128)),
      block_text: z.string().check(z.maxLength(100_000)),
      text: z.string(),
      char_start: z.int().check(z.gte(0)),
      char_end: z.int()
    })
  )
  .check(z.maxLength(50))

/** Returns undefined if the request is invalid, or the offsets don't match the text. */
export function writingSelectionInput(
  value: unknown,
  documentID: string,
  updatedAt: string
): WritingSelectionRequest | undefined {
  const { instruction, selection } = recordOf(value)
  const action = textOf(instruction)
  if (!action.trim() || action.length > MAX_INSTRUCTION_LENGTH) return undefined

  const { documentId, blocks: listed } = recordOf(selection)
  if (documentId !== documentID || !updatedAt) return undefined
  // A selection within a single block has no list, but the block's properties.
  const { data: rows } = Blocks.safeParse(Array.isArray(listed) && listed.length > 0 ? listed : [selection])
  if (!rows || rows.reduce((length, row) => length + row.block_text.length, 0) > MAX_TEXT_LENGTH) return undefined
  if (!rows.every(isExact) || rows.every(({ text }) => !text.trim())) return undefined

  const blocks = rows.map(({ text, ...block }) => ({ ...block, selected_text: text }))
  const texts = rows.map(({ text }) => text).join("\n")
  return { action: action.trim(), context: { documentID, updatedAt, blocks, selection: texts } }
}

function isExact({ block_text, text, char_start, char_end }: z.infer<typeof Blocks>[number]) {
  const characters = Array.from(block_text)
  return (
    char_start < char_end && char_end <= characters.length && characters.slice(char_start, char_end).join("") === text
  )
}
