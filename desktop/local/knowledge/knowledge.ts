// The local knowledge base: it parses the documents that the user has collected, and searches them.

import { setImmediate } from "node:timers/promises"
import { storageFailure } from "#desktop/local/http/error.ts"
import { createDocuments, type Document, type Documents } from "#desktop/local/knowledge/documents.ts"
import { createOriginals, type Originals } from "#desktop/local/knowledge/originals.ts"
import { ParseFailure } from "#desktop/local/knowledge/parse/failure.ts"
import { createParser } from "#desktop/local/knowledge/parse/parser.ts"
import { createSearch } from "#desktop/local/knowledge/search/search.ts"
import { say } from "#desktop/local/say.ts"
import type { Database } from "#desktop/local/storage/database.ts"

export type Knowledge = ReturnType<typeof openKnowledge>

export function openKnowledge(directory: string, database: Database) {
  const documents = createDocuments(database)
  const originals = createOriginals(directory, documents.hashes)
  return { documents, originals, search: createSearch(database), intake: createIntake(documents, originals) }
}

const MAX_ATTEMPTS = 3

/** Parses new documents one after another, and makes them searchable or stores why it failed. */
function createIntake(documents: Documents, originals: Originals) {
  const parser = createParser()
  let current: Document | undefined
  let isWorking = false
  let isClosed = false
  // Continues with unfinished documents of the last process, but doesn't delay the start.
  let working = setImmediate().then(work).catch(report)

  async function work() {
    if (isWorking) return
    isWorking = true
    try {
      while (!isClosed && (current = documents.next())) await takeIn(current)
    } finally {
      current = undefined
      isWorking = false
    }
  }

  async function takeIn(document: Document) {
    if (document.attempts >= MAX_ATTEMPTS) return documents.fail(document, say("crashing"))
    documents.attempt(document, document.attempts + 1)
    try {
      await documents.succeed(
        document,
        await parser.parse({ name: document.name, path: originals.pathOf(document.hash) })
      )
    } catch (error) {
      // An attempt that was interrupted by a normal exit doesn't count.
      if (isClosed) return documents.attempt(document, document.attempts)
      if (!(error instanceof ParseFailure)) console.error("Could not take a document in", error)
      documents.fail(document, reasonOf(error))
    }
  }

  return {
    /** Has to be called after documents were added. */
    wake: () => void (working = Promise.all([working, work()]).then(() => undefined, report)),

    isAt: ({ id }: Document) => current?.id === id,

    async close() {
      isClosed = true
      parser.stop()
      await working
    }
  }
}

function reasonOf(error: unknown) {
  if (error instanceof ParseFailure) return error.message
  return say(storageFailure(error) ? "full" : "unreadable")
}

const report = (error: unknown) => console.error("Could not take documents in", error)
