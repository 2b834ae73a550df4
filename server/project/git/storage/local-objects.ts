// Lists the objects that a storage repository holds itself, without those that it borrows from the project's repository.

import { existsSync, type Stats } from "node:fs"
import { readdir, readFile, rm, stat } from "node:fs/promises"
import { join } from "node:path"
import { Effect } from "effect"
import { forEachLstat } from "#server/project/git/name.ts"
import { type GitOptions, gitOutput } from "#server/project/git/run.ts"
import { largeFileBytes } from "#server/project/git/storage/budget.ts"
import { linkedFolders } from "#server/project/git/storage/project-objects.ts"

export interface StoredFile {
  readonly path: string
  readonly size: number
  /** Whether the project's repository has the same file, so that it needs no disk space. */
  readonly isLinked: boolean
  /** Git also updates the time if it finds that it would store the same object again. */
  readonly modifiedMs: number
}

interface Pack extends StoredFile {
  readonly ids: readonly string[]
}

export interface LocalObjects {
  /** Objects in a file of their own, by id. */
  readonly loose: ReadonlyMap<string, StoredFile>
  readonly packs: readonly Pack[]
  /** Files that a killed git or an interrupted cleaning has left. */
  readonly unfinished: readonly StoredFile[]
}

export const listLocalObjects = Effect.fnUntraced(function* (gitDirectory: string, gitOptions: GitOptions) {
  const objects = join(gitDirectory, "objects")
  const linked = yield* Effect.promise(() => linkedFolders(gitDirectory))
  const filesIn = (folder: string) => Effect.promise(() => readFiles(folder, objects, linked))
  const loose = new Map<string, StoredFile>()
  const unfinished: StoredFile[] = []
  const folders = yield* Effect.promise(() => readdir(objects).catch(() => []))
  for (const folder of folders.filter((name) => name.length === 2)) {
    for (const [name, file] of yield* filesIn(folder)) {
      if (name.startsWith("tmp_")) unfinished.push(file)
      else loose.set(folder + name, file)
    }
  }
  const packs: Pack[] = []
  const packed = yield* filesIn("pack")
  for (const [name, file] of packed) {
    // The pack itself can't be deleted while another program on Windows uses it, but its index may be gone already.
    if (!packed.has(name.replace(/(\.\w+)?$/, ".idx"))) unfinished.push(file)
    else if (name.endsWith(".pack")) packs.push({ ...file, ids: yield* idsIn(file.path, gitOptions) })
  }
  return { loose, packs, unfinished } satisfies LocalObjects
})

export interface LooseObject {
  readonly id: string
  readonly path: string
  readonly size: number
  readonly modifiedMs: number
}

/** Returns the large files in objects of their own that only this repository has. */
export const listLargeVersions = (gitDirectory: string) =>
  listLooseObjects(gitDirectory, ({ size, nlink }) => size >= largeFileBytes && nlink <= 1)

/** Lists objects in a file of their own in a fraction of the time that `listLocalObjects` takes. */
export async function listLooseObjects(gitDirectory: string, isWanted: (found: Stats) => boolean = () => true) {
  const objects = join(gitDirectory, "objects")
  const listed: LooseObject[] = []
  for (const folder of (await readdir(objects)).filter((name) => /^[\da-f]{2}$/.test(name))) {
    const names = (await readdir(join(objects, folder))).filter((name) => /^[\da-f]+$/.test(name))
    await forEachLstat(join(objects, folder), names, (name, found) => {
      if (found === undefined || !isWanted(found)) return
      const path = join(objects, folder, name)
      listed.push({ id: folder + name, path, size: found.size, modifiedMs: found.mtimeMs })
    })
  }
  return listed
}

export const idsIn = Effect.fnUntraced(function* (pack: string, gitOptions: GitOptions) {
  const stdin = yield* Effect.tryPromise(() => readFile(pack.replace(/pack$/, "idx")))
  const output = yield* gitOutput(["show-index"], { ...gitOptions, stdin })
  return Array.from(output.toString().matchAll(/^\d+ (\w+)/gm), ([, id]) => id!)
})

/** Deletes the index first: without it, git doesn't use the pack. */
export async function removePack(pack: string) {
  for (const ending of ["idx", "rev", "bitmap", "pack"]) await rm(pack.replace(/pack$/, ending), { force: true })
}

async function readFiles(folder: string, objects: string, linked: readonly string[]) {
  const files = new Map<string, StoredFile>()
  for (const name of await readdir(join(objects, folder)).catch(() => [])) {
    const path = join(objects, folder, name)
    const found = await stat(path).catch(() => undefined)
    if (found === undefined) continue
    // Without the project's, the links are those of other storage repositories.
    const isLinked = found.nlink > 1 && linked.some((other) => existsSync(join(other, folder, name)))
    files.set(name, { path, size: found.size, modifiedMs: found.mtimeMs, isLinked })
  }
  return files
}
