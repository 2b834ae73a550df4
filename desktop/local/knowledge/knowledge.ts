// The local knowledge base: it parses the documents that the user has collected, and searches them.

import { DocumentFailure, MAX_CHARACTERS } from "#common/document/failure.ts"
import { createReader } from "#common/document/reader.ts"
import { messageText } from "#common/native/message-text.ts"
import { storageFailure } from "#desktop/local/http/error.ts"
import { createDocuments, type Document, type Documents } from "#desktop/local/knowledge/documents.ts"
import { createOriginals, type Originals } from "#desktop/local/knowledge/originals.ts"
import type { ParsedDocument } from "#desktop/local/knowledge/parse/parse.ts"
import { createSearch } from "#desktop/local/knowledge/search/search.ts"
import type { Database } from "#desktop/local/storage/database.ts"

export type Knowledge = ReturnType<typeof openKnowledge>

export function openKnowledge(directory: string, database: Database) {
  const documents = createDocuments(database)
  const originals = createOriginals(directory, documents)
  return { documents, originals, search: createSearch(database), parseQueue: createParseQueue(documents, originals) }
}

const MAX_ATTEMPTS = 3
/** In the build, the worker is a bundle beside this one. */
const PARSER = import.meta.url.endsWith(".ts") ? "./parse/entry.ts" : "./parse-worker.mjs"

/**
 * Parses new documents one after another, and makes them searchable or stores why it failed. Then removes what the index
 * has kept of deleted ones.
 */
function createParseQueue(documents: Documents, originals: Originals) {
  const parser = createReader<ParsedDocument>(new URL(PARSER, import.meta.url))
  let current: Document | undefined
  let hasWordsToForget = false
  let isWorking = false
  let isClosed = false
  // Continues with unfinished documents of the last process, but doesn't delay the start.
  let working = originals.restored.then(work).catch(report)

  async function work() {
    if (isWorking) return
    isWorking = true
    try {
      while (!isClosed && (current = documents.nextToParse())) await parseNext(current)
      while (hasWordsToForget) {
        hasWordsToForget = false
        await documents.forgetWords()
      }
    } finally {
      current = undefined
      isWorking = false
    }
  }

  async function parseNext(document: Document) {
    if (document.attempts >= MAX_ATTEMPTS) return documents.storeFailure(document, messageText("local.crashing"))
    documents.setAttempts(document, document.attempts + 1)
    try {
      const content = originals.pathOf(document.hash)
      await documents.storeParsed(document, await parser.read({ name: document.name, content }))
    } catch (error) {
      // An attempt that was interrupted by a normal exit doesn't count.
      if (isClosed) return documents.setAttempts(document, document.attempts)
      if (!(error instanceof DocumentFailure)) console.error("Could not take a document in", error)
      documents.storeFailure(document, reasonOf(error), !(error instanceof DocumentFailure && error.flaw === "scan"))
    }
  }

  const wake = () => void (working = Promise.all([working, work()]).then(() => undefined, report))

  return {
    /** Has to be called after documents were added. */
    wake,

    /** Has to be called after a document was removed. */
    forgetWords() {
      hasWordsToForget = true
      wake()
    },

    isParsing: ({ id }: Document) => current?.id === id,

    async close() {
      isClosed = true
      parser.stop()
      await working
    }
  }
}

function reasonOf(error: unknown) {
  if (error instanceof DocumentFailure) return messageText(`local.${error.flaw}`, { limit: MAX_CHARACTERS / 10_000 })
  return messageText(storageFailure(error) ? "local.full" : "local.unreadable")
}

const report = (error: unknown) => console.error("Could not take documents in", error)
