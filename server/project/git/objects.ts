import { createHash } from "node:crypto"
import { createReadStream, lstatSync, readFileSync } from "node:fs"
import { Effect } from "effect"
import { type GitOptions, gitOutput } from "#server/project/git/run.ts"
import { encodeName, toPath } from "#server/runtime/file/name-bytes.ts"

/** Returns the id and size of each named blob that exists. */
export const findBlobs = Effect.fnUntraced(function* (names: readonly string[], gitOptions: GitOptions) {
  const output = yield* catFile("--batch-check", names, gitOptions)
  const lines = output.toString().split("\n")
  return new Map(
    names.flatMap((name, index) => {
      const [, id, size] = /^(\w+) blob (\d+)$/.exec(lines[index] ?? "") ?? []
      return id === undefined ? [] : [[name, { id, size: Number(size) }] as const]
    })
  )
})

/** Returns the ids of all files in the index of a repository. */
export const stagedIds = (gitOptions: GitOptions, scope = ".") =>
  Effect.map(gitOutput(["ls-files", "--stage", "--", scope], gitOptions), (listed) =>
    Array.from(listed.toString("latin1").matchAll(/^\d+ (\w+)/gm), ([, id]) => id!)
  )

export const totalSize = (files: ReadonlyMap<string, { readonly size: number }>) =>
  Array.from(files.values()).reduce((sum, { size }) => sum + size, 0)

/** Returns the content of each blob that exists. */
export const readBlobs = Effect.fnUntraced(function* (ids: readonly string[], gitOptions: GitOptions) {
  const output = yield* catFile("--batch", ids, gitOptions)
  const blobs = new Map<string, Buffer>()
  let next = 0
  for (const id of ids) {
    const headerEnd = output.indexOf("\n", next)
    const [, size] = /^\w+ blob (\d+)$/.exec(output.toString("latin1", next, headerEnd)) ?? []
    next = headerEnd + "\n".length
    if (size === undefined) continue
    const content = output.subarray(next, next + Number(size))
    blobs.set(id, content)
    next += content.length + "\n".length
  }
  return blobs
})

/** "hash-object --stdin-paths" reads one name per line, and unescapes names in quotes. */
export const canHash = (name: string) => !/^"|\n/.test(name)

/** Returns the ids that git would give to files of a working tree, after its conversions. */
export const hashFiles = Effect.fnUntraced(function* (worktree: string, names: readonly string[]) {
  const output = yield* gitOutput(["hash-object", "--stdin-paths"], { cwd: worktree, stdin: asLines(names) })
  const ids = output.toString().split("\n")
  return new Map(names.map((name, index) => [name, ids[index]]))
})

const asLines = (names: readonly string[]) => encodeName(names.map((name) => `${name}\n`).join(""))

const catFile = (mode: string, names: readonly string[], gitOptions: GitOptions) =>
  gitOutput(["cat-file", mode, "--buffer"], { ...gitOptions, stdin: asLines(names) })

/**
 * Returns git's id for a content that is stored unconverted. `other` is any id of the repository; its length tells
 * whether the repository uses SHA-1 or SHA-256.
 */
export const blobID = (content: Uint8Array, other = "") =>
  startBlobHash(content.length, other).update(content).digest("hex")

/** Starts the hash that becomes the id of a content of this size. */
export const startBlobHash = (size: number, other: string) => startObjectHash(other).update(`blob ${size}\0`)

/** Starts the hash that becomes the id of an object, once it has got its header and content. */
export const startObjectHash = (other: string) => createHash(other.length === 64 ? "sha256" : "sha1")

/** Other work would wait too long for a larger file. Below that, asynchronous calls take several times longer. */
const maxBytesAtOnce = 1024 ** 2

/** Whether a file has the content that git knows by this id. An unreadable file may have any. */
export async function hasContent(file: string, id: string) {
  try {
    const path = toPath(file)
    const found = lstatSync(path)
    if (!found.isFile()) return false
    if (found.size < maxBytesAtOnce) return blobID(readFileSync(path), id) === id
    const hash = startBlobHash(found.size, id)
    for await (const chunk of createReadStream(path)) hash.update(chunk)
    return hash.digest("hex") === id
  } catch {
    return false
  }
}
