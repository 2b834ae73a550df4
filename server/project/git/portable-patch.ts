// Makes patches that can be sent as UTF-8 text. Git treats a GBK file as text, and its bytes would be garbled.

import { isUtf8 } from "node:buffer"
import { lstat, readFile, readlink } from "node:fs/promises"
import { deflateSync } from "node:zlib"
import { Effect } from "effect"
import { fileFromPatchChunk, readPatch, splitGitPatch } from "#server/project/git/diff.ts"
import { pathOf } from "#server/project/git/name.ts"
import { blobID } from "#server/project/git/objects.ts"
import { GitError, type GitOptions } from "#server/project/git/run.ts"

/** Returns the patch between a commit or an index and the working tree, which must be the `cwd` of `gitOptions`. */
export const readPortablePatch = Effect.fnUntraced(function* (compared: readonly string[], gitOptions: GitOptions) {
  const args = ["--binary", "--full-index", ...compared]
  const plain = yield* readPatch(args, gitOptions)
  // File names that are not valid UTF-8 have to be escaped.
  const config = [...(gitOptions.config ?? []), "core.quotepath=true"]
  const patch = isUtf8(plain.bytes) ? plain : yield* readPatch(args, { ...gitOptions, config })
  const chunks = yield* Effect.forEach(splitGitPatch(patch), (chunk) =>
    Effect.tryPromise({
      try: async () => {
        const isLossless = isUtf8(chunk) && !(await lacksLineEnds(gitOptions.cwd, chunk))
        return isLossless ? chunk.toString() : asBinaryPatch(gitOptions.cwd, chunk)
      },
      catch: (cause) => new GitError({ message: `Failed to capture the change of ${fileFromPatchChunk(chunk)}`, cause })
    })
  )
  return chunks.join("")
})

/** Git may treat a new PDF as text, and its patch then lacks the CR of each line end. */
async function lacksLineEnds(worktree: string, chunk: Buffer) {
  const id = /^new file mode 100\d+\nindex 0+\.\.(\w+)/m.exec(headerOf(chunk))?.[1]
  if (id === undefined) return false
  const content = await readFile(pathOf(worktree, fileFromPatchChunk(chunk)!)).catch(() => Buffer.alloc(0))
  if (!content.includes("\r\n")) return false
  return blobID(Buffer.from(content.toString("latin1").replaceAll("\r\n", "\n"), "latin1"), id) === id
}

/** Replaces the hunks of a chunk with the whole new content as a binary patch. */
async function asBinaryPatch(worktree: string, chunk: Buffer) {
  const header = headerOf(chunk)
  if (header.includes("\ndeleted file mode ")) return header + toBinaryPatch(Buffer.alloc(0))
  const path = pathOf(worktree, fileFromPatchChunk(chunk)!)
  const content = await ((await lstat(path)).isSymbolicLink() ? readlink(path, "buffer") : readFile(path))
  // Git checks the patched file against this id. The original id may be that of the content after converting its line
  // ends.
  return (
    header.replace(/^index (\w+)\.\.\w+/m, (_, old) => `index ${old}..${blobID(content, old)}`) + toBinaryPatch(content)
  )
}

const headerOf = (chunk: Buffer) => chunk.toString("utf8", 0, chunk.indexOf("\n--- ") + 1)

/**
 * Encodes a content as git's binary patch: deflated, in lines that begin with a letter for the number of their bytes, from
 * "A" for one.
 */
function toBinaryPatch(content: Buffer) {
  const packed = deflateSync(content)
  let text = `GIT binary patch\nliteral ${content.length}\n`
  const maxLineBytes = letters.length
  for (let at = 0; at < packed.length; at += maxLineBytes) {
    const line = packed.subarray(at, at + maxLineBytes)
    text += `${letters[line.length - 1]}${base85(line)}\n`
  }
  return `${text}\n`
}

function base85(bytes: Buffer) {
  const padded = Buffer.concat([bytes], Math.ceil(bytes.length / 4) * 4)
  let text = ""
  for (let at = 0; at < padded.length; at += 4) {
    const value = padded.readUInt32BE(at)
    for (let power = 4; power >= 0; power--) text += digits[Math.floor(value / 85 ** power) % 85]
  }
  return text
}

const letters = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz"
const digits = `0123456789${letters}!#$%&()*+-;<=>?@^_\`{|}~`
