// Takes documents in, one after another: parses each and makes it searchable, or says why it can't be.

import { setImmediate } from "node:timers/promises"
import { storageFailure } from "#desktop/local/http/error.ts"
import type { Document, Documents } from "#desktop/local/knowledge/documents.ts"
import type { Originals } from "#desktop/local/knowledge/originals.ts"
import { ParseFailure } from "#desktop/local/knowledge/parse/failure.ts"
import { createParser } from "#desktop/local/knowledge/parse/parser.ts"
import { say } from "#desktop/local/say.ts"

const MOST_ATTEMPTS = 3

export function createIntake(documents: Documents, originals: Originals) {
  const parser = createParser()
  let current: Document | undefined
  let isWorking = false
  let isClosed = false
  // What an earlier process has left, once this one is up.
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
    if (document.attempts >= MOST_ATTEMPTS) return documents.fail(document, say("crashing"))
    documents.attempt(document, document.attempts + 1)
    try {
      await documents.succeed(
        document,
        await parser.parse({ name: document.name, path: originals.pathOf(document.hash) })
      )
    } catch (error) {
      // An orderly end is no attempt that failed.
      if (isClosed) return documents.attempt(document, document.attempts)
      if (!(error instanceof ParseFailure)) console.error("Could not take a document in", error)
      documents.fail(document, reasonOf(error))
    }
  }

  return {
    /** Call it when there are new documents. */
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
