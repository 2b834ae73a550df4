// A worker thread that parses one file after another.

import { readFile } from "node:fs/promises"
import { parentPort } from "node:worker_threads"
import { say } from "../../say.ts"
import { ParseFailure } from "./failure.ts"
import { parse } from "./parse.ts"
import type { Order, Outcome } from "./parser.ts"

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
