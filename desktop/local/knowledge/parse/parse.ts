// Reads a document for the search: its text in passages, and what it declares about itself. Runs in a worker thread.

import { readDocument } from "#common/document/read.ts"
import { messageText } from "#common/native/message-text.ts"
import { type Passage, passagesOf } from "#desktop/local/knowledge/parse/passages.ts"
import { type Work, workFromMetadata } from "#desktop/local/knowledge/parse/work.ts"

export interface ParsedDocument {
  passages: Passage[]
  /** The file's metadata. */
  work: Work
  /** Tells the user which part of the file is not searchable. */
  notice?: string
}

export async function parseDocument(name: string, bytes: Uint8Array, onPage?: () => void): Promise<ParsedDocument> {
  const { pages, scanned, metadata } = await readDocument(name, bytes, { onPage })
  const texts = pages.map(({ title, text }) => (title ? `${title}\n${text}` : text))
  const parsed = {
    passages: passagesOf(texts, metadata !== undefined),
    work: metadata ? workFromMetadata(metadata, texts) : {}
  }
  // A smaller share of pages without text is normal: books have blank pages.
  if (scanned.length * 3 < pages.length) return parsed
  return { ...parsed, notice: messageText("local.partlyScanned", { pages: pages.length, scanned: scanned.length }) }
}
