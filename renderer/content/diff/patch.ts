// Parses patches for the diff view. Import this file on demand, as it loads the view's library.

import { type FileDiffMetadata, parseDiffFromFile, parsePatchFiles, processFile } from "@pierre/diffs"
import { parsePatch, type StructuredPatch } from "diff"
import { languageOfFile } from "#renderer/content/highlight/languages.ts"
import { createLRUCache } from "#renderer/content/lru-cache.ts"

const cache = createLRUCache<FileDiffMetadata>(64)

/** `partial`: the patch was made with limited context, so even a single hunk from line 1 isn't the whole file. */
export function fileDiffFromPatch(path: string, patch: string, { partial = false } = {}) {
  const key = `${path}\0${patch}\0${partial}`
  const known = cache.get(key)
  if (known) return known
  const texts = partial ? undefined : completePatchContents(patch)
  if (texts) return cache.set(key, fileDiffFromTexts(path, texts.before, texts.after))
  const input = patchInput(path, patch)
  const parsed = input && parsePatchFiles(input)[0]?.files[0]
  return cache.set(key, parsed ? { ...parsed, lang: languageOfFile(path) } : fileDiffFromTexts(path, "", ""))
}

export interface ChangeSource {
  path: string
  /** A patch with a few lines of context. */
  patch: string
  /** The file's present text. */
  text?: string | undefined
}

/** Returns a diff of the whole file if its text fits the patch, or else of the patch alone. */
export const parseChange = ({ path, patch, text }: ChangeSource) =>
  (text === undefined ? undefined : fileDiffWithin(path, patch, text)) ??
  fileDiffFromPatch(path, patch, { partial: true })

/** Returns a valid patch of the first `count` lines. */
export function patchHead(patch: string, count: number) {
  const lines = patch.split("\n", count + 1)
  // A header in the last of these lines has no lines of its own, and is left out.
  const lastHunk = lines.findLastIndex((line, index) => index < count - 1 && line.startsWith("@@ "))
  if (lines.length <= count || lastHunk < 0) return patch
  const remaining = lines.slice(lastHunk + 1, count).filter((line) => !line.startsWith("@@ "))
  const countLines = (side: RegExp) => remaining.filter((line) => side.test(line)).length
  const header = lines[lastHunk]!.replace(
    /^@@ -(\d+)\S* \+(\d+)\S*/,
    `@@ -$1,${countLines(/^[ -]/)} +$2,${countLines(/^[ +]/)}`
  )
  return [...lines.slice(0, lastHunk), header, ...remaining, ""].join("\n")
}

/**
 * Completes a patch that has a few lines of context with the file's present text, or returns undefined if they don't
 * fit. The texts are not compared again, which would take seconds for a long file with many changes.
 */
export function fileDiffWithin(path: string, patch: string, after: string) {
  const hunks = firstFile(patch)?.hunks ?? []
  const before = hunks.length > 0 ? textBefore(hunks, after) : undefined
  if (before === undefined) return undefined
  const input = `--- ${path}\t\n+++ ${path}\t\n${patch.slice(patch.search(/^@@ /m))}`
  const parsed = processFile(input, {
    oldFile: { name: path, contents: before },
    newFile: { name: path, contents: after }
  })
  return parsed && { ...parsed, lang: languageOfFile(path) }
}

export const fileDiffFromTexts = (name: string, before: string, after: string) =>
  parseDiffFromFile({ name, contents: before }, { name, contents: after, lang: languageOfFile(name) })

/** Returns both texts of a file if the patch has a single hunk that covers all of it. */
export function completePatchContents(patch: string) {
  if (!patch.startsWith("diff --git ") && !/^--- .*\t\r?\n\+\+\+ .*\t(\r?\n|$)/m.test(patch)) return undefined
  const file = firstFile(patch)
  const [hunk, ...more] = file && hasHeader(file) ? file.hunks : []
  if (!hunk || more.length > 0 || hunk.oldStart > 1 || hunk.newStart > 1) return undefined
  const texts = { before: "", after: "" }
  for (const [index, line] of hunk.lines.entries()) {
    if (line.startsWith("\\")) continue
    if (!/^[-+ ]/.test(line)) return undefined
    const text = textAt(hunk.lines, index)
    if (!line.startsWith("+")) texts.before += text
    if (!line.startsWith("-")) texts.after += text
  }
  return texts
}

/** Returns a line without its mark. The comment "\ No newline at end of file" refers to the line above it. */
const textAt = (lines: readonly string[], index: number) =>
  lines[index]!.slice(1) + (lines[index + 1]?.startsWith("\\") ? "" : "\n")

/** Adds the header that the diff view's parser needs. */
function patchInput(path: string, patch: string) {
  const file = firstFile(patch)
  if (file && hasHeader(file)) return patch
  if (!file?.hunks.length) return undefined
  return `Index: ${path}\n${"=".repeat(67)}\n--- ${path}\t\n+++ ${path}\t\n${patch}${patch.endsWith("\n") ? "" : "\n"}`
}

/** Undoes the patch. Line endings and the byte order mark are ignored, as version control may have seen others. */
function textBefore(hunks: StructuredPatch["hunks"], after: string) {
  const withoutLineEnd = (line: string) => line.replace(/^\uFEFF|\r?\n?$/g, "")
  const presentLines = after.match(/[^\n]*\n|[^\n]+/g) ?? []
  const before = [] as string[]
  let at = 0
  for (const hunk of hunks) {
    const hunkStart = hunk.newStart - 1
    before.push(presentLines.slice(at, hunkStart).join(""))
    at = hunkStart
    for (const [index, line] of hunk.lines.entries()) {
      if (line.startsWith("\\")) continue
      if (line.startsWith("-")) {
        before.push(textAt(hunk.lines, index))
        continue
      }
      const presentLine = presentLines[at++]
      if (presentLine === undefined || withoutLineEnd(presentLine) !== withoutLineEnd(line.slice(1))) return undefined
      if (!line.startsWith("+")) before.push(presentLine)
    }
  }
  return before.join("") + presentLines.slice(at).join("")
}

function firstFile(patch: string) {
  try {
    return parsePatch(patch)[0]
  } catch (error) {
    console.warn("Could not read a patch", error)
    return undefined
  }
}

const hasHeader = (file: StructuredPatch) => Boolean(file.index || file.oldFileName || file.newFileName)
