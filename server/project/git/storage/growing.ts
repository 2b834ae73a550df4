// Keeps up with large files to which a program is adding, such as the results of a simulation. To store them anew with each
// snapshot would stop the work and fill the disk. So snapshots contain such a file as it was last stored, and what has been
// added since lies in a file of its own. If a command then changes or deletes it, its version is put together from both.

import { randomUUID } from "node:crypto"
import { createReadStream, createWriteStream, type Stats } from "node:fs"
import { open, rm } from "node:fs/promises"
import { join } from "node:path"
import { pipeline } from "node:stream/promises"
import { Effect } from "effect"
import type { Change, TreeEntry } from "#server/project/git/diff.ts"
import { forEachLstat, pathOf, tryLstat, tryLstatSync } from "#server/project/git/name.ts"
import { findBlobs, startBlobHash } from "#server/project/git/objects.ts"
import { gitOptionsFor, mapToOperationError, type Repository } from "#server/project/git/repository.ts"
import { GitError, gitOutput } from "#server/project/git/run.ts"
import { scratchIndex } from "#server/project/git/scratch-index.ts"
import { hasTemporaryRoom, largeFileBytes } from "#server/project/git/storage/budget.ts"
import { RoomLeft } from "#server/project/git/storage/fit-budget.ts"
import type { Sizes } from "#server/project/git/storage/room.ts"
import { changedTree, changes } from "#server/project/git/storage/tree.ts"

/** A growing file at one moment. A tree contains it as it was last stored. */
export interface GrowingVersion extends TreeEntry {
  readonly path: string
  readonly storedBytes: number
  /** Another file, whose first `addedBytes` follow the stored content. */
  readonly additions: string
  readonly addedBytes: number
  /** See `hashContent`. */
  readonly checksum: string
}

interface GrowingFile {
  readonly lastLookMs: number
  /** Missing until something has been added to the stored content. */
  readonly followed?: GrowingVersion
}

/** By git directory and name. After a restart, they are stored whole once. */
const growingFiles = new Map<string, Map<string, GrowingFile>>()

/** A program that hasn't written for so long has probably finished. Then the file is stored whole again. */
const pauseMs = 2000
const chunkBytes = 1024 ** 2

/** The cleaning deletes what belongs to no pack in this folder, once it hasn't changed for a day. */
const folderIn = ({ gitDirectory }: Repository) => join(gitDirectory, "objects", "pack")

/** Follows those of the stored files to which a program has added something since their sizes were read. */
export const followGrowing = ({ worktree, gitDirectory }: Repository, stored: Sizes) =>
  Effect.promise(async () => {
    const growing = growingFiles.get(gitDirectory) ?? new Map<string, GrowingFile>()
    growingFiles.set(gitDirectory, growing)
    for (const name of stored.keys()) growing.delete(name)
    const large = [...stored].filter(([, size]) => size > largeFileBytes).map(([name]) => name)
    await forEachLstat(worktree, large, (name, found) => {
      if (found !== undefined && found.size > stored.get(name)!) growing.set(name, { lastLookMs: Date.now() })
    })
  })

/** Another disk may have another clock, so a time may also lie in the future. */
const hasJustChanged = ({ ctimeMs }: Stats) => Math.abs(Date.now() - ctimeMs) < pauseMs

/** Whether the next snapshot will most likely find that a program is still adding to the file. */
export function isGrowing({ worktree, gitDirectory }: Repository, name: string) {
  if (growingFiles.get(gitDirectory)?.has(name) !== true) return false
  const found = tryLstatSync(pathOf(worktree, name))
  return found !== undefined && hasJustChanged(found)
}

/** Returns the changed files to which a program is still adding, after keeping what it has added. */
export const keepAdditions = Effect.fnUntraced(function* (repository: Repository, changed: readonly Change[]) {
  const growing = growingFiles.get(repository.gitDirectory)
  const candidates = changed.filter(({ path }) => growing?.has(path))
  const versions: GrowingVersion[] = []
  if (growing === undefined || candidates.length === 0) return versions
  const countRoom = yield* RoomLeft
  const ids = candidates.map(({ before }) => before.id)
  const blobs = yield* findBlobs(ids, gitOptionsFor(repository))
  for (const { path, before } of candidates) {
    const { lastLookMs, followed } = growing.get(path)!
    const additions = join(folderIn(repository), `growing-${randomUUID()}`)
    const storedBytes = blobs.get(before.id)?.size ?? Infinity
    const stored = { path, ...before, storedBytes, additions, addedBytes: 0, checksum: before.id }
    const last = followed?.id === before.id ? followed : stored
    const keep = Effect.tryPromise(() => keepAddition(repository, last, lastLookMs, countRoom))
    const next = yield* Effect.catch(keep, (error) =>
      Effect.as(Effect.logWarning("additions were not kept", { file: path, error }), undefined)
    )
    if (next === undefined) continue
    growing.set(path, { lastLookMs: Date.now(), followed: next })
    versions.push(next)
  }
  return versions
})

/** Returns undefined if no program is adding to the file any more, or if one has changed what was there before. */
async function keepAddition(
  { worktree }: Repository,
  last: GrowingVersion,
  lastLookMs: number,
  countRoom: (bytes: number) => Promise<number>
): Promise<GrowingVersion | undefined> {
  const { path, storedBytes, additions, addedBytes } = last
  const keptBytes = storedBytes + addedBytes
  const found = await tryLstat(worktree, path)
  if (!found?.isFile() || found.size < keptBytes) return undefined
  const newBytes = found.size - keptBytes
  // Windows may only update the time when the program closes the file.
  const isBeingWritten = hasJustChanged(found) || (newBytes > 0 && found.ctimeMs < lastLookMs)
  if (!isBeingWritten || newBytes > (await countRoom(newBytes))) return undefined

  // Another file may get this name meanwhile.
  await using file = await open(pathOf(worktree, path))
  const read = (start: number, end: number) =>
    file.createReadStream({ start, end: end - 1, highWaterMark: chunkBytes, autoClose: false })
  // Many formats have a header or an index that changes with each addition, so all of the file is compared. That takes a
  // fraction of the time that it takes to store it.
  const hash = await hashContent(last, read(0, keptBytes))
  if (hash.copy().digest("hex") !== last.checksum) return undefined
  if (newBytes === 0) return last
  const target = createWriteStream(additions, { flags: addedBytes === 0 ? "w" : "r+", start: addedBytes })
  const addToHash = async function* (chunks: AsyncIterable<Buffer>) {
    for await (const chunk of chunks) {
      hash.update(chunk)
      yield chunk
    }
  }
  await pipeline(read(keptBytes, found.size), addToHash, target)
  return { ...last, addedBytes: addedBytes + target.bytesWritten, checksum: hash.digest("hex") }
}

/**
 * Git's id of the stored content is the hash of a header and this content. The hash goes on with what was added, so that one
 * pass compares the earlier content and adds the new one. A CRC would miss changes in records that end with their own CRC.
 */
async function hashContent({ storedBytes, id }: GrowingVersion, chunks: AsyncIterable<Buffer>) {
  const hash = startBlobHash(storedBytes, id)
  for await (const chunk of chunks) hash.update(chunk)
  return hash
}

interface Snapshot {
  readonly hash: string
  readonly growing: ReadonlyMap<string, GrowingVersion>
}

/**
 * Returns the trees of the snapshots before and after a command. Files that were growing are whole in them, except those that
 * have only grown and still do: a program that outlives the command is adding to them.
 */
export const completeGrowing = Effect.fnUntraced(function* (
  repository: Repository,
  { before, after }: { readonly before: Snapshot; readonly after: Snapshot }
) {
  const trees = { from: before.hash, to: after.hash }
  if (before.growing.size + after.growing.size === 0) return trees
  const changed = new Set((yield* changes({ repository, ...trees })).map(({ path }) => path))
  const left = new Set<string>()
  for (const [file, { path, additions, storedBytes, addedBytes }] of after.growing) {
    const earlier = before.growing.get(file) ?? { additions, addedBytes: 0 }
    const hasOnlyGrown = !changed.has(path) && earlier.additions === additions
    const isStillGrowing = (tryLstatSync(pathOf(repository.worktree, path))?.size ?? 0) > storedBytes + addedBytes
    if (hasOnlyGrown && (earlier.addedBytes === addedBytes || isStillGrowing)) left.add(path)
    // The next snapshot stores it whole.
    else growingFiles.get(repository.gitDirectory)?.delete(path)
  }
  const complete = Effect.fnUntraced(function* (tree: string, growing: Snapshot["growing"]) {
    const versions = [...growing.values()].filter(({ path }) => !left.has(path))
    const whole = yield* Effect.forEach(versions, (version) =>
      Effect.map(storeWhole(repository, version), (id) => ({ path: version.path, after: { mode: version.mode, id } }))
    )
    return whole.length === 0 ? tree : yield* changedTree(repository, tree, whole)
  })
  return { from: yield* complete(trees.from, before.growing), to: yield* complete(trees.to, after.growing) }
}, mapToOperationError("write_tree"))

/** Returns the id of the whole version. It is put together on the disk, as it may not fit into memory. */
const storeWhole = Effect.fnUntraced(
  function* (repository: Repository, version: GrowingVersion) {
    const { id, storedBytes, additions, addedBytes, checksum } = version
    if (addedBytes === 0) return id
    if (!(yield* Effect.tryPromise(() => hasTemporaryRoom(storedBytes + addedBytes))))
      return yield* new GitError({ message: "The disk has no room for it" })
    const folder = folderIn(repository)
    const name = `growing-${randomUUID()}`
    const file = join(folder, name)
    const gitOptions = yield* scratchIndex(gitOptionsFor({ ...repository, worktree: folder }), repository.gitDirectory)
    yield* Effect.addFinalizer(() => Effect.ignore(Effect.tryPromise(() => rm(file, { force: true }))))
    yield* gitOutput(["update-index", "-z", "--index-info"], { ...gitOptions, stdin: `100644 ${id}\t${name}\0` })
    yield* gitOutput(["checkout-index", "--", name], gitOptions)
    const added = createReadStream(additions, { end: addedBytes - 1 })
    yield* Effect.tryPromise(() => pipeline(added, createWriteStream(file, { flags: "a" })))
    // A power cut may have damaged the additions.
    const hash = yield* Effect.tryPromise(() =>
      hashContent(version, createReadStream(file, { highWaterMark: chunkBytes }))
    )
    if (hash.digest("hex") !== checksum) return yield* new GitError({ message: "The additions are damaged" })
    // To compress it would take several times as long.
    const config = ["core.looseCompression=0", "pack.compression=0"]
    const args = ["hash-object", "-w", "--no-filters", "--", name]
    return (yield* gitOutput(args, { ...gitOptions, config })).toString().trim()
  },
  Effect.scoped,
  (work, _, { path, checksum }) =>
    Effect.catch(work, (error) =>
      // No object has this id, so an undo leaves the file and names it.
      Effect.as(Effect.logWarning("a growing file was not put together", { file: path, error }), checksum)
    )
)
