// Gives a storage repository the objects of the project's repository, so that the snapshots outlive it.

import { constants, existsSync, linkSync } from "node:fs"
import { copyFile, mkdir, readdir, readFile, rm, writeFile } from "node:fs/promises"
import { dirname, join, resolve } from "node:path"
import { Effect } from "effect"
import { findBlobs, stagedIds, totalSize } from "#server/project/git/objects.ts"
import type { Repository } from "#server/project/git/repository.ts"
import { type GitOptions, gitOutput } from "#server/project/git/run.ts"
import { hasRoom } from "#server/project/git/storage/budget.ts"
import { isDirectory } from "#server/runtime/file/file-util.ts"

/** Names the folders from which a repository borrows objects. */
const alternatesIn = (objects: string) => join(objects, "info", "alternates")
/** Names the folders whose files a storage repository has linked. */
const linkedIn = (gitDirectory: string) => join(gitDirectory, "objects", "info", "linked")

interface TakeInput {
  readonly gitDirectory: string
  readonly gitOptions: GitOptions
  readonly project: Repository
  /** The folder whose files the snapshots will contain. */
  readonly scope: string
}

/**
 * Fills a new storage repository. Hard links to the project's objects need no disk space. If there can be none, the
 * current files are copied. Only if there is no room for them, the project's objects are borrowed.
 */
export const takeObjects = Effect.fnUntraced(function* (input: TakeInput) {
  const { gitDirectory, project } = input
  const folders = yield* Effect.tryPromise(() => withBorrowed([join(project.commonDirectory, "objects")]))
  if (yield* Effect.tryPromise(() => linkObjects(folders, gitDirectory))) return
  yield* Effect.tryPromise(() => writeFile(alternatesIn(join(gitDirectory, "objects")), asLines(folders)))
  const isFitting = yield* Effect.catch(copyObjects(input, folders), ({ message }) =>
    Effect.as(Effect.logWarning("the project's objects were not copied", { error: message }), true)
  )
  if (isFitting) yield* Effect.tryPromise(() => stopBorrowing(gitDirectory))
})

/**
 * Copies the tracked files as they are stored. The first snapshot would store them too, but takes several times as long.
 * Returns false if there is no room.
 */
const copyObjects = Effect.fnUntraced(function* (
  { gitDirectory, gitOptions, project, scope }: TakeInput,
  folders: readonly string[]
): Effect.fn.Return<boolean, Error> {
  const ids = new Set(yield* stagedIds({ cwd: project.worktree }, scope))
  const blobs = yield* findBlobs([...ids], gitOptions)
  if (!(yield* Effect.tryPromise(() => hasRoom(totalSize(blobs))))) return false
  const packed = yield* Effect.tryPromise(() => copyLoose([...blobs.keys()], folders, gitDirectory))
  if (packed.length > 0) {
    const name = join(gitDirectory, "objects", "pack", "pack")
    const args = ["pack-objects", "--quiet", "--window=0", "--delta-base-offset", name]
    yield* gitOutput(args, { ...gitOptions, stdin: asLines(packed) })
  }
  return true
})

/**
 * Returns the folders from which a storage repository borrows objects: they are lost with the project's repository.
 * Returns none while one of them is missing, because its disk may be disconnected.
 */
export async function borrowedFolders(gitDirectory: string) {
  const named = await foldersNamedIn(join(gitDirectory, "objects"))
  const folders = await withBorrowed(named)
  return named.every((folder) => folders.includes(folder)) ? folders : []
}

/** The repository must hold all that its snapshots need of the borrowed objects. */
export const stopBorrowing = (gitDirectory: string) => rm(alternatesIn(join(gitDirectory, "objects")), { force: true })

/**
 * Links the files of these folders that a storage repository lacks. Returns false if not all can be linked: there are no
 * links between two disks, nor on most USB sticks.
 */
export async function linkObjects(folders: readonly string[], gitDirectory: string) {
  try {
    await writeFile(linkedIn(gitDirectory), asLines(folders))
    for (const folder of folders) {
      for (const name of (await readdir(folder)).filter((one) => /^([\da-f]{2}|pack)$/.test(one))) {
        await linkFiles(join(folder, name), join(gitDirectory, "objects", name))
      }
    }
    return true
  } catch {
    return false
  }
}

export const linkedFolders = (gitDirectory: string) => linesOf(linkedIn(gitDirectory))

/** Without the index, which comes last, git doesn't use a pack. */
async function linkFiles(from: string, to: string) {
  await mkdir(to, { recursive: true })
  const present = new Set(await readdir(to))
  const isMissing = (name: string) => /^[\da-f]+$|^pack-\w+\.(pack|idx)$/.test(name) && !present.has(name)
  const entries = (await readdir(from, { withFileTypes: true })).filter(({ name }) => isMissing(name))
  for (const entry of entries.toSorted((one, other) => (one.name < other.name ? 1 : -1))) {
    if (!entry.isFile()) throw new Error(`Not a file: ${join(from, entry.name)}`)
    // A synchronous call is several times faster, and a folder holds few files.
    linkSync(join(from, entry.name), join(to, entry.name))
  }
}

/** Copies the objects that are not in packs, and returns the others. */
async function copyLoose(ids: readonly string[], folders: readonly string[], gitDirectory: string) {
  const objects = join(gitDirectory, "objects")
  const packed: string[] = []
  const queue = ids.values()
  const work = async () => {
    for (const id of queue) {
      const name = join(id.slice(0, 2), id.slice(2))
      // Some may have been linked.
      const folder = [objects, ...folders].find((path) => existsSync(join(path, name)))
      if (folder === undefined) packed.push(id)
      if (folder === undefined || folder === objects) continue
      await mkdir(dirname(join(objects, name)), { recursive: true })
      await copyFile(join(folder, name), join(objects, name), constants.COPYFILE_EXCL)
    }
  }
  await Promise.all(Array.from({ length: 8 }, work))
  return packed
}

/** Returns the folders that exist, and those from which they borrow in turn. */
async function withBorrowed(folders: readonly string[]) {
  const found = new Set<string>()
  const queue = [...folders]
  for (const folder of queue) {
    if (found.has(folder) || !(await isDirectory(folder))) continue
    found.add(folder)
    queue.push(...(await foldersNamedIn(folder)))
  }
  return [...found]
}

const foldersNamedIn = async (objects: string) =>
  (await linesOf(alternatesIn(objects))).map((line) => resolve(objects, line))

const asLines = (items: readonly string[]) => items.map((item) => `${item}\n`).join("")

const linesOf = async (file: string) =>
  (await readFile(file, "utf8").catch(() => "")).split(/\r?\n/).filter((line) => line !== "")
