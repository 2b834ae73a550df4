// Keeps the line ends of files that git writes. Where .gitattributes or the settings say that a file is text, git for
// Windows ends its lines with CR LF, also if the file had none.

import { readFileSync, writeFileSync } from "node:fs"
import { fileFromPatchChunk } from "#server/project/git/diff.ts"
import { pathOf } from "#server/project/git/name.ts"

/** Settings with which git leaves LF as it is. */
export const keepLineFeeds = ["core.autocrlf=false", "core.eol=lf"]

/** Whether a file has lines, and none of them ends with CR LF. */
export function hasOnlyLineFeeds(worktree: string, name: string) {
  const content = contentIn(worktree, name)
  return content.includes("\n") && !content.includes("\r\n")
}

/** Removes each CR that git has added when it patched the copy of a file. */
export function restoreLineFeeds(worktree: string, copies: string, chunk: Buffer) {
  const name = fileFromPatchChunk(chunk)
  const isOwnChange = chunk.includes("\r\n") || chunk.includes("\nGIT binary patch\n")
  if (name === undefined || isOwnChange || !hasOnlyLineFeeds(worktree, name)) return
  const patched = contentIn(copies, name)
  if (!patched.includes("\r\n")) return
  writeFileSync(pathOf(copies, name), patched.toString("latin1").replaceAll("\r\n", "\n"), "latin1")
}

function contentIn(folder: string, name: string) {
  try {
    return readFileSync(pathOf(folder, name))
  } catch {
    return Buffer.alloc(0)
  }
}
