// Patches that can travel as text. Git takes a file in GBK for text, and its patch would be garbled as UTF-8.

import { isUtf8 } from "node:buffer"
import { createHash } from "node:crypto"
import { lstat, readFile, readlink } from "node:fs/promises"
import { deflateSync } from "node:zlib"
import { Effect } from "effect"
import { fileFromPatchChunk, readPatch, splitGitPatch } from "#server/project/git/diff.ts"
import { pathOf } from "#server/project/git/name.ts"
import { GitError, type GitOptions } from "#server/project/git/run.ts"

/** Of a comparison with the working tree, which is the `cwd` of the place. */
export const readPortablePatch = Effect.fnUntraced(function* (compared: readonly string[], place: GitOptions) {
  const args = ["--binary", "--full-index", ...compared]
  const plain = yield* readPatch(args, place)
  // A name in GBK has to be escaped.
  const config = [...(place.config ?? []), "core.quotepath=true"]
  const patch = isUtf8(plain.bytes) ? plain : yield* readPatch(args, { ...place, config })
  const chunks = yield* Effect.forEach(splitGitPatch(patch), (chunk) =>
    Effect.tryPromise({
      try: async () => {
        const isWhole = isUtf8(chunk) && !(await lacksLineEnds(place.cwd, chunk))
        return isWhole ? chunk.toString() : asBinaryPatch(place.cwd, chunk)
      },
      catch: (cause) => new GitError({ message: `Failed to capture the change of ${fileFromPatchChunk(chunk)}`, cause })
    })
  )
  return chunks.join("")
})

/** Git may take a new PDF for text, and leaves its CR LF out. */
async function lacksLineEnds(worktree: string, chunk: Buffer) {
  const id = /^new file mode 100\d+\nindex 0+\.\.(\w+)/m.exec(headerOf(chunk))?.[1]
  if (id === undefined) return false
  const content = await readFile(pathOf(worktree, fileFromPatchChunk(chunk)!)).catch(() => Buffer.alloc(0))
  if (!content.includes("\r\n")) return false
  return blobID(Buffer.from(content.toString("latin1").replaceAll("\r\n", "\n"), "latin1"), id) === id
}

/** Keeps the header, and puts the whole new content in the place of the hunks. */
async function asBinaryPatch(worktree: string, chunk: Buffer) {
  const header = headerOf(chunk)
  if (header.includes("\ndeleted file mode ")) return header + literal(Buffer.alloc(0))
  const path = pathOf(worktree, fileFromPatchChunk(chunk)!)
  const content = await ((await lstat(path)).isSymbolicLink() ? readlink(path, "buffer") : readFile(path))
  // Git checks the result against this id, and its own is that of the content after line ends were converted.
  return header.replace(/^index (\w+)\.\.\w+/m, (_, old) => `index ${old}..${blobID(content, old)}`) + literal(content)
}

const headerOf = (chunk: Buffer) => chunk.toString("utf8", 0, chunk.indexOf("\n--- ") + 1)

/** Git's own, if it stores the content as it is. Repositories with longer ids than usual have another algorithm. */
export const blobID = (content: Buffer, other = "") =>
  createHash(other.length === 64 ? "sha256" : "sha1")
    .update(`blob ${content.length}\0`)
    .update(content)
    .digest("hex")

/** Deflated, in lines of up to 52 bytes; each begins with a letter for its length. */
function literal(content: Buffer) {
  const packed = deflateSync(content)
  let text = `GIT binary patch\nliteral ${content.length}\n`
  for (let at = 0; at < packed.length; at += 52) {
    const line = packed.subarray(at, at + 52)
    text += `${digits[9 + line.length]}${base85(line)}\n`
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

const digits = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz!#$%&()*+-;<=>?@^_`{|}~"
