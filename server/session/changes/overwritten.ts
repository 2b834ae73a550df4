// Finds the texts that the user has saved while a command ran, and that the command has overwritten.

import { existsSync } from "node:fs"
import { readFile } from "node:fs/promises"
import { basename, resolve } from "node:path"
import { Effect } from "effect"
import { decodeAnyEncoding } from "#common/encoding/encoding.ts"
import { isBuildOutput } from "#common/file-name/build-output.ts"
import { fileTypeOf } from "#common/file-name/file-type.ts"
import type { Documents } from "#server/project/document/documents.ts"
import { tryLstatSync } from "#server/project/git/name.ts"
import { blobID, findBlobs } from "#server/project/git/objects.ts"
import { gitOutput } from "#server/project/git/run.ts"
import type { Snapshot } from "#server/project/snapshot/snapshot.ts"
import { toPath } from "#server/runtime/file/name-bytes.ts"
import type { SavedVersions } from "#server/session/changes/period.ts"
import { findOverwritten } from "#server/session/changes/saved-versions.ts"
import { fileKind } from "#server/tool/file/kind.ts"

export interface SavedText {
  readonly file: string
  readonly content: Uint8Array
  /** The file was also created while the command ran. */
  readonly isDeleted?: boolean
}

interface Services {
  readonly documents: Documents["Service"]
  readonly snapshots: Snapshot["Service"]
}

/** Programs delete many files that they have created themselves, but seldom such ones. */
const isWrittenByPeople = (file: string) =>
  /\.(md|markdown|tex|txt|bib)$/i.test(file) || fileTypeOf(file)?.kind === "Word"

interface Work {
  readonly directory: string
  readonly command: string
  /** When the command began. */
  readonly began: number
}

export const overwrittenTexts = Effect.fnUntraced(function* (
  { documents, snapshots }: Services,
  { directory, command, began }: Work,
  { start, end, versions }: SavedVersions
) {
  /** Returns an empty text for pictures and the like, which programs write and nobody edits. */
  const textOf = Effect.fnUntraced(
    function* (file: string, content: Uint8Array | undefined) {
      if (content === undefined) return ""
      const kind = fileKind(file, content)
      if (kind.type === "text") return decodeAnyEncoding(content)
      if (kind.type !== "document") return ""
      const textFile = yield* documents.textFile({ name: file, format: kind.format }, content)
      return yield* Effect.promise(() => readFile(textFile, "utf8"))
    },
    // While a program saves a document, it is damaged.
    Effect.orElseSucceed(() => "")
  )

  const files = [...versions.keys()].filter((file) => !isBuildOutput(file, (other) => versions.has(other)))
  if (files.length === 0) return []
  const before = yield* snapshots.readTexts(start, files)
  const after = yield* snapshots.readTexts(end, files)
  const found: SavedText[] = []
  for (const file of files) {
    const saved = versions.get(file)!
    if (!before.has(file)) {
      const isDeletedDraft = isWrittenByPeople(file) && !command.includes(basename(file)) && !existsSync(toPath(file))
      if (isDeletedDraft) found.push({ file, content: saved.at(-1)!, isDeleted: true })
      continue
    }
    const index = findOverwritten({
      start: yield* textOf(file, before.get(file)),
      versions: yield* Effect.forEach(saved, (version) => textOf(file, version)),
      end: yield* textOf(file, after.get(file))
    })
    const content = saved[index]
    if (content !== undefined && !(yield* wasStored(directory, content, began))) found.push({ file, content })
  }
  return found
})

/**
 * Git brings back old versions for a while, for example with a stash. What it has stored since the command began is new: it
 * may be the user's, and lie only in the stash.
 */
const wasStored = Effect.fnUntraced(function* (directory: string, content: Uint8Array, began: number) {
  const id = blobID(content)
  const gitOptions = { cwd: directory }
  const found = yield* Effect.orElseSucceed(findBlobs([id], gitOptions), () => new Map())
  if (found.size === 0) return false
  const object = `objects/${id.slice(0, 2)}/${id.slice(2)}`
  const output = yield* Effect.orElseSucceed(gitOutput(["rev-parse", "--git-path", object], gitOptions), () => "")
  const path = resolve(directory, output.toString().trimEnd())
  const { birthtimeMs = 0 } = tryLstatSync(path) ?? {}
  return birthtimeMs < began
})
