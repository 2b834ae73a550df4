// Reads messages of language servers leniently: a malformed item is skipped and doesn't affect the others.

import { resolve } from "node:path"
import { fileURLToPath, pathToFileURL } from "node:url"
import { isRecord, type JsonRecord } from "#common/json.ts"
import type { Diagnostic } from "#server/lsp/diagnostic.ts"
import { normalizePath } from "#server/runtime/file/path.ts"

export const uriOf = (path: string) => pathToFileURL(path).href

/** Returns undefined unless the URI refers to a local file. */
export function getFilePath(uri: unknown) {
  try {
    return typeof uri === "string" ? normalizePath(resolve(fileURLToPath(uri))) : undefined
  } catch {
    return undefined
  }
}

export const fieldsOf = (value: unknown): JsonRecord => (isRecord(value) ? value : {})

export const recordsIn = (value: unknown): readonly JsonRecord[] => (Array.isArray(value) ? value.filter(isRecord) : [])

export const diagnosticsIn = (value: unknown) => (Array.isArray(value) ? value.filter(isDiagnostic) : [])

function isDiagnostic(value: unknown): value is Diagnostic {
  const { message, range } = fieldsOf(value)
  const { line, character } = fieldsOf(fieldsOf(range)["start"])
  return typeof message === "string" && typeof line === "number" && typeof character === "number"
}
