// Keeps small what a folder's store holds for undo. What no conversation can take back any more is deleted, and the rest
// is packed, so that many versions of a file need little more space than one.

import { readFile, rename, rm, stat, writeFile } from "node:fs/promises"
import { join, resolve } from "node:path"
import { Effect } from "effect"
import { findBlobs, totalSize } from "#server/project/git/objects.ts"
import { scopeOf } from "#server/project/git/repository.ts"
import { GitError, type GitOptions, gitOutput } from "#server/project/git/run.ts"
import { excessBytes, hasRoom, hasTemporaryRoom, largeFileBytes } from "#server/project/git/storage/budget.ts"
import { writeApart } from "#server/project/git/storage/incoming.ts"
import {
  idsIn,
  listLocalObjects,
  type LocalObjects,
  removePack,
  type StoredFile
} from "#server/project/git/storage/local-objects.ts"
import { borrowedFolders, stopBorrowing } from "#server/project/git/storage/project-objects.ts"
import { isMedia } from "#server/project/git/storage/refresh.ts"
import { capturesSince } from "#server/project/snapshot/capture/captures.ts"
import { lockStore, maxCaptureAgeMs } from "#server/project/snapshot/capture/store.ts"
import type { References } from "#server/project/snapshot/clean/references.ts"
import { encodeName } from "#server/runtime/file/name-bytes.ts"
import { contains } from "#server/runtime/file/path.ts"

/** Maps the ids of objects to their names, by which git finds the versions of a file. */
type NamesById = ReadonlyMap<string, string>

/** Whether a store has this name because it is being deleted. */
export const isBeingDeleted = (name: string) => name.endsWith(".old")

/** The lock is held for this many files at a time, because a tool may wait for it. */
const filesAtOnce = 100

interface Plan {
  readonly gitDirectory: string
  readonly gitOptions: GitOptions
  readonly local: LocalObjects
  /** Undefined if nobody has used the store lately, and no conversation refers to it. */
  readonly used: NamesById | undefined
  /** Used objects that only the project's repository has. Undefined if nothing is borrowed, or can't be copied now. */
  readonly borrowed: readonly string[] | undefined
  /** Snapshots that a running step may use. */
  readonly recent: readonly string[]
  /** What is newer is kept. */
  readonly since: number
}

/** Snapshots may be taken until the plan is executed and meanwhile, also by other servers. */
export const cleanStore = (gitDirectory: string, references: References, graceMs: number) =>
  Effect.flatMap(planCleaning(gitDirectory, references, graceMs), executeCleaning)

/**
 * Keeps what conversations refer to, the current state of the folder, and what is newer than `graceMs`. Nobody can take
 * back what others than the agent have written, so in older snapshots only small files of theirs are kept.
 */
export const planCleaning = Effect.fnUntraced(function* (
  gitDirectory: string,
  references: References,
  graceMs: number
): Effect.fn.Return<Plan, Error> {
  const gitOptions = { cwd: gitDirectory, environment: { GIT_DIR: gitDirectory }, timeout: "2 hours" } as const
  const since = Math.min(Date.now() - graceMs, references.heldSince - maxCaptureAgeMs)
  const local = yield* listLocalObjects(gitDirectory, gitOptions)
  const ids = new Set([...local.loose.keys(), ...local.packs.flatMap((pack) => pack.ids)])
  const objectsOf = Effect.fnUntraced(function* (snapshots: Iterable<string>, ...options: readonly string[]) {
    const stdin = Array.from(snapshots, (id) => `${id}\n`).join("")
    if (stdin === "") return new Map<string, string>()
    const args = ["rev-list", "--objects", "--missing=print", "--ignore-missing", ...options, "--stdin"]
    const lines = (yield* gitOutput(args, { ...gitOptions, stdin })).toString("latin1").matchAll(/^(\??\w+) ?(.*)$/gm)
    const found: NamesById = new Map(Array.from(lines, ([, id, name]) => [id!, name!]))
    // If a folder can't be read at the moment, all that is in it would seem to be unused.
    const unreadable = [...found.keys()].find((id) => id.startsWith("?") && ids.has(id.slice(1)))
    if (unreadable !== undefined) return yield* new GitError({ message: `Cannot read object ${unreadable.slice(1)}` })
    return found
  })

  const earlierIds = yield* Effect.tryPromise(() => idsBefore(references.newestDatabaseMs, gitDirectory, ids))
  const isBorrowing = (yield* Effect.promise(() => borrowedFolders(gitDirectory))).length > 0
  const lastUse = yield* Effect.promise(() => modifiedMs(join(gitDirectory, "index")))
  const { current, recent } = yield* lockStore(gitDirectory)(
    Effect.gen(function* () {
      const recent = yield* Effect.try(() => capturesSince(gitDirectory, since))
      return { current: (yield* gitOutput(["write-tree"], gitOptions)).toString().trim(), recent }
    })
  )
  const worktree = (yield* gitOutput(["config", "core.worktree"], gitOptions)).toString().replace(/\n$/, "")
  const { changed, whole } = changedFiles(references, worktree)
  const referredObjects = yield* objectsOf(references.files.keys(), `--filter=blob:limit=${largeFileBytes}`)
  const neededObjects = yield* objectsOf([...recent, ...references.unfinished, ...whole])
  const unfinished = local.unfinished.filter(({ path }) => !references.additions.has(path))
  const plan = { gitDirectory, gitOptions, local: { ...local, unfinished }, since, recent, borrowed: undefined }
  const isUnused = referredObjects.size + neededObjects.size + earlierIds.length === 0 && (lastUse ?? 0) < since
  if (isUnused) return { ...plan, used: undefined }
  const earlierObjects = earlierIds.map((id) => [id, ""] as const)
  const used = new Map([...earlierObjects, ...referredObjects, ...neededObjects, ...(yield* objectsOf([current]))])
  let excess = yield* Effect.tryPromise(excessBytes)
  const isOldAndLarge = (id: string, size: number) =>
    size > largeFileBytes && (local.loose.get(id)?.modifiedMs ?? 0) < since
  // The conversations have named the oldest versions first.
  for (const [name, { id, size }] of yield* findBlobs(changed, gitOptions)) {
    if (used.has(id)) continue
    if (excess > 0 && isOldAndLarge(id, size)) excess -= size
    else used.set(id, encodeName(name.slice(name.indexOf(":") + 1)).toString("latin1"))
  }
  if (!isBorrowing) return { ...plan, used }
  const borrowed = [...used.keys()].filter((id) => !ids.has(id) && !id.startsWith("?"))
  const sizes = yield* findBlobs(borrowed, gitOptions)
  const isFitting = yield* Effect.tryPromise(async () => hasRoom(totalSize(sizes)))
  return { ...plan, used, ...(isFitting && { borrowed }) }
})

export const executeCleaning = Effect.fnUntraced(function* (plan: Plan): Effect.fn.Return<void, Error> {
  const { used, local } = plan
  if (used === undefined) return yield* removeStore(plan)
  const unused = Array.from(local.loose).flatMap(([id, file]) => (used.has(id) ? [] : [file]))
  yield* removeUntouched(plan, [...local.unfinished, ...unused], ({ path }) => rm(path, { force: true }))
  // Comes last, because it needs space on the disk.
  yield* packUsed(plan, used)
  if (plan.borrowed !== undefined) yield* finishBorrowing(plan)
})

/**
 * Snapshots that were taken in the meantime may have borrowed more, and objects on a disk that was disconnected were not
 * found. Then the next cleaning tries again.
 */
const finishBorrowing = ({ gitDirectory, since, recent }: Plan) =>
  lockStore(gitDirectory)(
    Effect.tryPromise(async () => {
      const isComplete = capturesSince(gitDirectory, since).every((hash) => recent.includes(hash))
      if (isComplete && (await borrowedFolders(gitDirectory)).length > 0) await stopBorrowing(gitDirectory)
    })
  )

/**
 * Returns what the store held before the newest database was created, or soon after. The conversations that refer to it
 * may be in a database that is away, and are back tomorrow.
 */
async function idsBefore(databaseMs: number, gitDirectory: string, ids: ReadonlySet<string>) {
  // Git writes this file only once.
  const createdMs = (await modifiedMs(join(gitDirectory, "HEAD"))) ?? 0
  if (createdMs >= databaseMs) return []
  const list = join(gitDirectory, "earlier-objects")
  if (((await modifiedMs(list)) ?? 0) < databaseMs) {
    await writeFile(`${list}.new`, [...ids].join("\n"))
    await rename(`${list}.new`, list)
  }
  return (await readFile(list, "utf8")).split("\n").filter((id) => ids.has(id))
}

/** Names the files that conversations have changed as "snapshot:path". */
function changedFiles({ files }: References, worktree: string) {
  const changed: string[] = []
  /** Kept whole: the files are elsewhere, or git can't read their names, of which it expects one in each line. */
  const whole = new Set<string>()
  for (const [snapshot, paths] of files) {
    for (const path of paths) {
      const file = resolve(worktree, path)
      if (file.includes("\n") || !contains(worktree, file)) whole.add(snapshot)
      else changed.push(`${snapshot}:${scopeOf(worktree, file)}`)
    }
  }
  return { changed, whole }
}

/** Pictures, sound and films stay as they are, because packing them would free nothing. */
const packUsed = Effect.fnUntraced(function* (plan: Plan, used: NamesById) {
  const { gitDirectory, gitOptions, since } = plan
  const { loose, packs } = plan.local
  const added = [...loose].flatMap(([id, file]) =>
    used.has(id) && !file.isLinked && !isMedia(used.get(id)!) ? id : []
  )
  let bytes = added.reduce((sum, id) => sum + loose.get(id)!.size, 0)
  // A pack is only written again if that frees something, or if as much has been added since.
  const replaced = packs
    .filter((pack) => pack.modifiedMs < since && !pack.isLinked)
    .toSorted((one, other) => one.size - other.size)
    .filter(({ ids, size }) => {
      const isReplaced = size < bytes || ids.some((id) => !used.has(id))
      if (isReplaced) bytes += size
      return isReplaced
    })
  const borrowed = plan.borrowed ?? []
  const wanted = new Set([...added, ...borrowed, ...replaced.flatMap(({ ids }) => ids.filter((id) => used.has(id)))])
  const folder = join(gitDirectory, "objects", "pack")
  if (wanted.size > 0) {
    const stdin = Buffer.from(Array.from(wanted, (id) => `${id} ${used.get(id)}\n`).join(""), "latin1")
    // The limits keep git from using much memory for the comparison of large files.
    const config = ["core.bigFileThreshold=100m", "pack.windowMemory=100m", "pack.threads=1"]
    const args = ["pack-objects", "--quiet", "--delta-base-offset", join(folder, "pack")]
    if (!(yield* Effect.tryPromise(() => hasTemporaryRoom(bytes)))) {
      return yield* new GitError({ message: "The disk has no room to pack the snapshots" })
    }
    const write = (environment: NodeJS.ProcessEnv) =>
      gitOutput(args, { ...gitOptions, environment: { ...gitOptions.environment, ...environment }, config, stdin })
    const name = (yield* writeApart(gitDirectory, write, "packing")).toString().trim()
    const pack = join(folder, `pack-${name}.pack`)
    const packed = new Set(yield* idsIn(pack, gitOptions))
    if ([...wanted].some((id) => !packed.has(id))) return yield* new GitError({ message: "The new pack lacks objects" })
    for (const id of added) yield* Effect.promise(() => rm(loose.get(id)!.path, { force: true }).catch(() => {}))
    replaced.splice(0, Infinity, ...replaced.filter(({ path }) => path !== pack))
  }
  yield* removeUntouched(plan, replaced, ({ path }) => removePack(path))
})

/**
 * Removes old files, unless a snapshot has needed their content again in the meantime. Git then updates their time and
 * doesn't store it anew.
 */
const removeUntouched = Effect.fnUntraced(function* (
  { gitDirectory, since }: Plan,
  files: readonly StoredFile[],
  remove: (file: StoredFile) => Promise<void>
) {
  const old = files.filter((file) => file.modifiedMs < since)
  for (let index = 0; index < old.length; index += filesAtOnce) {
    const work = Effect.promise(async () => {
      for (const file of old.slice(index, index + filesAtOnce)) {
        // Another program may have opened the file. The next cleaning tries again.
        if ((await modifiedMs(file.path)) === file.modifiedMs) await remove(file).catch(() => {})
      }
    })
    yield* lockStore(gitDirectory)(work)
  }
})

/** The next snapshot of the folder creates a new store. */
const removeStore = Effect.fnUntraced(function* ({ gitDirectory, since }: Plan) {
  const asidePath = `${gitDirectory}.old`
  const move = Effect.tryPromise(async () => {
    if (capturesSince(gitDirectory, since).length === 0) await rename(gitDirectory, asidePath)
  })
  yield* lockStore(gitDirectory)(move)
  yield* Effect.tryPromise(() => rm(asidePath, { recursive: true, force: true }))
})

const modifiedMs = (path: string) =>
  stat(path).then(
    ({ mtimeMs }) => mtimeMs,
    () => undefined
  )
