// Finds out which files of a patch a working tree has already in their new form.

import { Effect } from "effect"
import { contentOf, isFile } from "#server/project/git/backup-folder.ts"
import { fileFromPatchChunk, splitGitPatch } from "#server/project/git/diff.ts"
import { canHash, hashFiles } from "#server/project/git/objects.ts"

/** Leaves out files that have their new content already. Git would refuse the whole patch because of them. */
export const withoutApplied = Effect.fnUntraced(function* (worktree: string, changes: string) {
  const chunks = splitGitPatch({ bytes: Buffer.from(changes), truncated: false })
  const targets = chunks.map((chunk) => ({ chunk, ...targetOf(worktree, chunk) }))
  const differing = targets.flatMap(({ name, id, content }) => (isFile(content) && content !== id ? name : []))
  const ids = yield* hashFiles(worktree, differing.filter(canHash))
  const missing = targets.filter(
    ({ name, id, content }) => id === undefined || (content !== id && ids.get(name) !== id)
  )
  return Buffer.concat(missing.map(({ chunk }) => chunk)).toString()
})

/** Returns the file that a chunk changes, its content, and the complete id of its new one. */
function targetOf(worktree: string, chunk: Buffer) {
  const name = fileFromPatchChunk(chunk)
  // Chunks that also change a file's mode or name have other headers.
  const header = /^.*\n(?:(?:new|deleted) file mode 100\d+\n)?index \w{40,}\.\.(\w{40,})/
  const id = header.exec(chunk.toString("latin1"))?.[1]
  if (name === undefined || id === undefined) return { name: "", id: undefined, content: undefined }
  return { name, id: id.replace(/^0+$/, ""), content: contentOf(worktree, name) }
}
