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
export const readPortablePatch = Effect.fnUntraced(function* (compared: ReadonlyArray<string>, place: GitOptions) {
  const plain = yield* readPatch(["--binary", "--full-index", ...compared], place)
  if (isUtf8(plain.bytes)) return plain.bytes.toString()
  const config = [...(place.config ?? []), "core.quotepath=true"]
  const quoted = yield* readPatch(["--binary", "--full-index", ...compared], { ...place, config })
  const chunks = yield* Effect.forEach(splitGitPatch(quoted), (chunk) =>
    Effect.tryPromise({
      try: async () => (isUtf8(chunk) ? chunk.toString() : asBinaryPatch(place.cwd, chunk)),
      catch: (cause) => new GitError({ message: `Failed to capture the change of ${fileFromPatchChunk(chunk)}`, cause })
    })
  )
  return chunks.join("")
})

/** Keeps the header, and puts the whole new content in the place of the hunks. */
const asBinaryPatch = async (worktree: string, chunk: Buffer) => {
  const header = chunk.toString("latin1", 0, chunk.indexOf("\n--- ") + 1)
  if (header.includes("\ndeleted file mode ")) return header + literal(Buffer.alloc(0))
  const path = pathOf(worktree, fileFromPatchChunk(chunk)!)
  const content = await ((await lstat(path)).isSymbolicLink() ? readlink(path, "buffer") : readFile(path))
  // Git checks the result against this id, and its own is that of the content after line ends were converted.
  const idLike = (old: string) => blobID(content, old.length === 40 ? "sha1" : "sha256")
  return header.replace(/^index (\w+)\.\.\w+/m, (_, old: string) => `index ${old}..${idLike(old)}`) + literal(content)
}

/** Git's own, if it stores the content as it is. */
export const blobID = (content: Buffer, algorithm: "sha1" | "sha256" = "sha1") =>
  createHash(algorithm).update(`blob ${content.length}\0`).update(content).digest("hex")

/** Deflated, in lines of up to 52 bytes; each begins with a letter for its length. */
const literal = (content: Buffer) => {
  const packed = deflateSync(content)
  let text = `GIT binary patch\nliteral ${content.length}\n`
  for (let at = 0; at < packed.length; at += 52) {
    const line = packed.subarray(at, at + 52)
    text += `${digits[9 + line.length]}${base85(line)}\n`
  }
  return `${text}\n`
}

const base85 = (bytes: Buffer) => {
  const padded = Buffer.concat([bytes], Math.ceil(bytes.length / 4) * 4)
  let text = ""
  for (let at = 0; at < padded.length; at += 4) {
    const value = padded.readUInt32BE(at)
    for (let power = 4; power >= 0; power--) text += digits[Math.floor(value / 85 ** power) % 85]
  }
  return text
}

const digits = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz!#$%&()*+-;<=>?@^_`{|}~"
