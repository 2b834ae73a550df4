// The worker thread that parses files.

import { readFile } from "node:fs/promises"
import { parentPort } from "node:worker_threads"
import { ParseFailure } from "#desktop/local/knowledge/parse/failure.ts"
import { parse } from "#desktop/local/knowledge/parse/parse.ts"
import type { Order, Outcome } from "#desktop/local/knowledge/parse/parser.ts"
import { say } from "#desktop/local/say.ts"

parentPort?.on("message", ({ name, path }: Order) => {
  void outcomeOf(name, path).then((outcome) => parentPort?.postMessage(outcome))
})

async function outcomeOf(name: string, path: string): Promise<Outcome> {
  try {
    return await parse(name, await readFile(path))
  } catch (error) {
    if (error instanceof ParseFailure) return { failure: error.message }
    console.error("Could not parse a document", error)
    return { failure: say("unreadable") }
  }
}
