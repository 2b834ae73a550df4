/*
 * Saves documents of a knowledge base and papers of the public library as local files. Each tool
 * gives save a function that finds the document's address, and save wraps it with the download
 * into the one fetch that saveTo calls.
 */
import * as z from "zod/mini"
import { saveTo } from "#desktop/plugin/tool/file.ts"
import { askToWrite, tool, type ToolScope } from "#desktop/plugin/tool/tool.ts"

const PATH =
  "path: where to save it, with the file's name, absolute or relative to the working directory. An existing file is never replaced."
/**
 * Five minutes, passed to client.send for the download itself, not for finding its address.
 */
const TIMEOUT_MS = 300_000

const Name = z.string().check(z.minLength(1))

export const download = tool({
  description: `Saves a document of the user's knowledge base on their computer: the original, or with format "markdown" its text. ${PATH}`,
  args: { kb_id: Name, doc_id: Name, path: Name, format: z.optional(z.enum(["original", "markdown"])) },
  ask: (request) => askToWrite("knowledge:download", request),
  savesFile: () => true,
  call: ({ kb_id, doc_id, path, format = "original" }, scope) =>
    save(scope, path, () => scope.client.downloadURL(kb_id, doc_id, format, scope.options))
})

export const publicDownload = tool({
  description: `Saves the PDF of a paper from the public library. It uses up the account's transfer allowance, so fetch only what the user wants. identifier: exactly as quorvel_search gave it. ${PATH}`,
  args: { identifier: Name, path: Name },
  ask: (request) => askToWrite("knowledge:public-download", request),
  savesFile: () => true,
  call: ({ identifier, path }, scope) =>
    save(scope, path, () => scope.client.publicDownloadURL(identifier, scope.options))
})

async function save(scope: ToolScope, destination: string, findAddress: () => Promise<string>) {
  const { client, options } = scope
  // The address is requested only when saveTo calls this, after it has asked the user and checked
  // the target.
  const fetch = async () => client.send(await findAddress(), { signal: options.signal }, TIMEOUT_MS)
  // No overwrite is passed, so saveTo's default refuses an existing file.
  const saved = await saveTo(scope, { destination }, fetch)
  return { ...saved, size: saved.bytes }
}
