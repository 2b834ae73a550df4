// Keeps up with large files to which a program is adding, such as the results of a simulation. To store them anew with each
// snapshot would stop the work and fill the disk. So snapshots contain such a file as it was last stored, and what has been
// added since lies in a file of its own. If a command then changes or deletes it, its version is put together from both.

import { createReadStream, createWriteStream } from "node:fs"
import { open, readdir, stat } from "node:fs/promises"
import { join } from "node:path"
import { pipeline } from "node:stream/promises"
import { Effect } from "effect"
import { type Change, parseChanges, type TreeEntry } from "#server/project/git/diff.ts"
import { forEachLstat, pathOf, tryLstat } from "#server/project/git/name.ts"
import { findBlobs, readBlobs, startObjectHash } from "#server/project/git/objects.ts"
import { gitOptionsFor, mapToOperationError, type Repository } from "#server/project/git/repository.ts"
import { gitOutput, retryAfterBusError } from "#server/project/git/run.ts"
import { RoomLeft } from "#server/project/git/storage/fit-budget.ts"
import type { Sizes } from "#server/project/git/storage/room.ts"
import { changedTree, changes, type Comparison } from "#server/project/git/storage/tree.ts"
import { Hash } from "#server/runtime/hash.ts"

/** A program that hasn't written for so long has probably finished. Then the file is stored whole again. */
const pauseMs = 2000
/** The additions begin with so many bytes of the stored version, to notice if a program writes the file anew. */
const overlapBytes = 64 * 1024

/** A file as the index or a tree contains it. */
interface StoredFile extends TreeEntry {
  readonly path: string
}

interface FollowedFile extends StoredFile {
  readonly size: number
  /** The path of its additions. */
  readonly additions: string
}

/** The cleaning deletes what belongs to no pack in this folder, once it hasn't changed for a day. */
const folderIn = ({ gitDirectory }: Repository) => join(gitDirectory, "objects", "pack")
const additionsName = ({ path, id }: StoredFile) => `growing-${id}-${Hash.fast(path)}`

/** Returns the changed files to which a program is still adding, after keeping what it has added. */
export const keepAdditions = Effect.fnUntraced(function* (repository: Repository, changed: readonly Change[]) {
  const countRoom = yield* RoomLeft
  const stored = changed.map(({ path, before }) => ({ path, ...before }))
  const growing = new Set<string>()
  for (const file of yield* followedAmong(repository, stored)) {
    const isGrowing = Effect.tryPromise(() => keepAddition(repository, file, countRoom)).pipe(
      Effect.tapError((error) => Effect.logWarning("additions were not kept", { file: file.path, error })),
      Effect.orElseSucceed(() => false)
    )
    if (yield* isGrowing) growing.add(file.path)
  }
  return growing
})

async function keepAddition(
  { worktree }: Repository,
  { path, size, additions }: FollowedFile,
  countRoom: (bytes: number) => Promise<number>
) {
  const found = await tryLstat(worktree, path)
  const kept = await stat(additions)
  const keptBytes = size - overlapBytes + kept.size
  if (!found?.isFile() || found.size < keptBytes) return false
  const newBytes = found.size - keptBytes
  // Windows may only update the time when the program closes the file.
  const isBeingWritten = Date.now() - found.ctimeMs < pauseMs || (newBytes > 0 && found.ctimeMs < kept.mtimeMs)
  if (!isBeingWritten) return false
  const file = pathOf(worktree, path)
  const lastKept = await readOverlap(additions, kept.size)
  if (!lastKept.equals(await readOverlap(file, keptBytes))) return false
  if (newBytes === 0) return true
  if (newBytes > (await countRoom(newBytes))) return false
  const added = createReadStream(file, { start: keptBytes, end: found.size - 1 })
  await pipeline(added, createWriteStream(additions, { flags: "a" }))
  return true
}

async function readOverlap(path: string | Buffer, end: number) {
  await using file = await open(path)
  const { buffer, bytesRead } = await file.read(Buffer.alloc(overlapBytes), 0, overlapBytes, end - overlapBytes)
  return buffer.subarray(0, bytesRead)
}

/** Begins to follow those of the stored files to which a program has added something since their sizes were read. */
export const followGrowing = Effect.fnUntraced(function* (repository: Repository, files: Sizes) {
  const grown: string[] = []
  const note = (name: string, size = 0) => void (size > files.get(name)! && grown.push(name))
  yield* Effect.promise(() => forEachLstat(repository.worktree, files.keys(), (name, found) => note(name, found?.size)))
  if (grown.length === 0) return
  const compare = gitOutput(["diff-files", "--raw", "-z", "--", ...grown], gitOptionsFor(repository))
  const changed = parseChanges(yield* retryAfterBusError(compare))
  const stored = changed.map(({ path, before }) => ({ path, ...before }))
  for (const file of yield* withSizes(repository, stored)) {
    yield* Effect.ignore(
      Effect.tryPromise(() => startAdditions(repository, file)),
      { log: "Warn" }
    )
  }
})

async function startAdditions({ worktree }: Repository, { path, id, size, additions }: FollowedFile) {
  const file = pathOf(worktree, path)
  const hash = startObjectHash(id).update(`blob ${size}\0`)
  for await (const chunk of createReadStream(file, { end: size - 1 })) hash.update(chunk)
  const isOnlyAddedTo = hash.digest("hex") === id
  if (!isOnlyAddedTo) return
  const overlap = createReadStream(file, { start: size - overlapBytes, end: size - 1 })
  await pipeline(overlap, createWriteStream(additions))
}

/** Returns two trees in which the files that differ between them are whole. */
export const completeGrowing = Effect.fnUntraced(function* (comparison: Comparison) {
  const { repository, from, to } = comparison
  if (from === to || (yield* listAdditions(repository)).size === 0) return { from, to }
  const changed = yield* changes(comparison)
  const complete = Effect.fnUntraced(function* (tree: string, side: "before" | "after") {
    const stored = changed.map((change) => ({ path: change.path, ...change[side] }))
    const followed = yield* followedAmong(repository, stored)
    const whole = yield* Effect.forEach(followed, (file) =>
      Effect.map(storeWhole(repository, file), (id) => ({ path: file.path, after: { mode: file.mode, id } }))
    )
    return whole.length === 0 ? tree : yield* changedTree(repository, tree, whole)
  })
  return { from: yield* complete(from, "before"), to: yield* complete(to, "after") }
}, mapToOperationError("write_tree"))

/** Returns the id of the file with its additions. */
const storeWhole = Effect.fnUntraced(function* (repository: Repository, { id, size, additions }: FollowedFile) {
  const gitOptions = gitOptionsFor(repository)
  const stored = (yield* readBlobs([id], gitOptions)).get(id)
  if (stored === undefined) return id
  const added = yield* Effect.tryPromise((): Promise<Buffer[]> => createReadStream(additions).toArray())
  const stdin = Buffer.concat([stored.subarray(0, size - overlapBytes), ...added])
  // To compress it would take several times as long.
  const config = ["core.looseCompression=0"]
  return (yield* gitOutput(["hash-object", "-w", "--stdin"], { ...gitOptions, config, stdin })).toString().trim()
})

const followedAmong = Effect.fnUntraced(function* (repository: Repository, files: readonly StoredFile[]) {
  const names = yield* listAdditions(repository)
  return names.size === 0
    ? []
    : yield* withSizes(
        repository,
        files.filter((file) => names.has(additionsName(file)))
      )
})

const listAdditions = (repository: Repository) =>
  Effect.promise(async () => {
    const names = await readdir(folderIn(repository)).catch(() => [])
    return new Set(names.filter((name) => name.startsWith("growing-")))
  })

const withSizes = Effect.fnUntraced(function* (repository: Repository, files: readonly StoredFile[]) {
  if (files.length === 0) return []
  const ids = files.map(({ id }) => id)
  const blobs = yield* findBlobs(ids, gitOptionsFor(repository))
  return files.flatMap((file): FollowedFile[] => {
    const size = blobs.get(file.id)?.size
    return size === undefined ? [] : [{ ...file, size, additions: join(folderIn(repository), additionsName(file)) }]
  })
})
