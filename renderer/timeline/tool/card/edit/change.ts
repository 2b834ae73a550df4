// Reads the changes that the editing tools report.

import { isRecord, type JsonRecord, listOf, optionalText, recordOf, textOf } from "#common/json.ts"
import type { DiffRecord } from "#renderer/content/diff/record.ts"
import { countOf } from "#renderer/timeline/tool/call.ts"

/**
 * An entry of a kind that is not listed here is dropped by patchFile.
 */
const PATCH_KINDS = ["add", "update", "delete", "move"] as const

export interface PatchFileEntry {
  filePath: string
  /**
   * The path to show; the same as filePath if the entry has none of its own.
   */
  relativePath: string
  type: (typeof PATCH_KINDS)[number]
  movePath: string | undefined
  change: DiffRecord
}

export interface Diagnostic {
  /** Line and column start at 1. */
  line: number
  column: number
  message: string
}

/**
 * An unreadable entry is left out without hiding the others.
 */
export const patchFiles = (files: unknown) => listOf(files).flatMap((file) => patchFile(file) ?? [])

function patchFile(entry: unknown): PatchFileEntry | undefined {
  if (!isRecord(entry)) return undefined
  // Looking the kind up, rather than casting, narrows an unknown value to one of the four.
  const type = PATCH_KINDS.find((kind) => kind === entry["type"])
  const filePath = textOf(entry["filePath"])
  const relativePath = textOf(entry["relativePath"]) || filePath
  const change = readChange(entry, relativePath)
  // Without a text or a patch there is nothing to draw, so such an entry is dropped as well.
  if (!type || !filePath || !hasText(change)) return undefined
  return { filePath, relativePath, type, movePath: optionalText(entry["movePath"]), change }
}

/** Shows the replaced snippet from the input until the call has reported its change. */
export function readEdit({ input, metadata }: { input: JsonRecord; metadata: JsonRecord }, file: string): DiffRecord {
  const change = readChange(metadata["filediff"], file)
  // An old text of "a" and a new one of "b" show as a change from "a" to "b", with counts of 0
  // until real ones are reported.
  return hasText(change) ? change : { ...change, before: textOf(input["oldString"]), after: textOf(input["newString"]) }
}

/**
 * Accepts any value: wrong members become undefined, and wrong counts become 0.
 */
function readChange(reported: unknown, file: string): DiffRecord {
  const { patch, diff, before, after, additions, deletions } = recordOf(reported)
  return {
    file,
    patch: optionalText(patch) ?? optionalText(diff),
    before: optionalText(before),
    after: optionalText(after),
    additions: countOf(additions),
    deletions: countOf(deletions)
  }
}

/**
 * Tests for undefined, so an empty string still counts as text.
 */
const hasText = ({ patch, before, after }: DiffRecord) => (patch ?? before ?? after) !== undefined

/**
 * Compares by value, because readChange builds a new record on every call.
 */
export const sameChange = (a: DiffRecord, b: DiffRecord) =>
  (["file", "patch", "before", "after", "additions", "deletions"] as const).every((name) => a[name] === b[name])

/** The errors that a language server has found in the file, without warnings and hints. */
export const getDiagnostics = (byFile: unknown, path: string): Diagnostic[] =>
  listOf(recordOf(byFile)[path])
    .map(recordOf)
    .filter(({ severity }) => (severity ?? 1) === 1)
    .map(({ range, message }) => {
      const { line, character } = recordOf(recordOf(range)["start"])
      return { line: countOf(line) + 1, column: countOf(character) + 1, message: textOf(message) }
    })
