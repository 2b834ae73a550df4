// The worker's side of `createReader`.

import { readFile } from "node:fs/promises"
import { parentPort } from "node:worker_threads"
import { DocumentFailure } from "#common/document/failure.ts"
import type { Outcome, ReadRequest, Report } from "#common/document/reader.ts"

type Read<Result> = (name: string, bytes: Uint8Array, onPage: () => void) => Promise<Result>

export function answerReadRequests<Result>(read: Read<Result>) {
  parentPort?.on("message", (request: ReadRequest) => {
    void outcomeOf(read, request).then((outcome) => parentPort?.postMessage(outcome))
  })
}

const reportPage = () => parentPort?.postMessage("page" satisfies Report<never>)

async function outcomeOf<Result>(read: Read<Result>, { name, content }: ReadRequest): Promise<Outcome<Result>> {
  try {
    return { result: await read(name, typeof content === "string" ? await readFile(content) : content, reportPage) }
  } catch (error) {
    if (error instanceof DocumentFailure) return { flaw: error.flaw }
    console.error("Could not read a document", error)
    return { flaw: "unreadable" }
  }
}
