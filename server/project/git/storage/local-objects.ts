// Lists the objects that a storage repository holds itself, without those that it borrows from the project's repository.

import { readdir, readFile, rm, stat } from "node:fs/promises"
import { join } from "node:path"
import { Effect } from "effect"
import { type GitOptions, gitOutput } from "#server/project/git/run.ts"

export interface StoredFile {
  readonly path: string
  readonly size: number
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
  const loose = new Map<string, StoredFile>()
  const unfinished: StoredFile[] = []
  const folders = yield* Effect.promise(() => readdir(objects).catch(() => []))
  for (const folder of folders.filter((name) => name.length === 2)) {
    for (const [name, file] of yield* Effect.promise(() => filesIn(join(objects, folder)))) {
      if (name.startsWith("tmp_")) unfinished.push(file)
      else loose.set(folder + name, file)
    }
  }
  const packs: Pack[] = []
  const packed = yield* Effect.promise(() => filesIn(join(objects, "pack")))
  for (const [name, file] of packed) {
    // The pack itself can't be deleted while another program on Windows uses it, but its index may be gone already.
    if (!packed.has(name.replace(/(\.\w+)?$/, ".idx"))) unfinished.push(file)
    else if (name.endsWith(".pack")) packs.push({ ...file, ids: yield* idsIn(file.path, gitOptions) })
  }
  return { loose, packs, unfinished } satisfies LocalObjects
})

export const idsIn = Effect.fnUntraced(function* (pack: string, gitOptions: GitOptions) {
  const stdin = yield* Effect.tryPromise(() => readFile(pack.replace(/pack$/, "idx")))
  const output = yield* gitOutput(["show-index"], { ...gitOptions, stdin })
  return Array.from(output.toString().matchAll(/^\d+ (\w+)/gm), ([, id]) => id!)
})

/** Deletes the index first: without it, git doesn't use the pack. */
export async function removePack(pack: string) {
  for (const ending of ["idx", "rev", "bitmap", "pack"]) await rm(pack.replace(/pack$/, ending), { force: true })
}

async function filesIn(folder: string) {
  const files = new Map<string, StoredFile>()
  for (const name of await readdir(folder).catch(() => [])) {
    const path = join(folder, name)
    const found = await stat(path).catch(() => undefined)
    if (found !== undefined) files.set(name, { path, size: found.size, modifiedMs: found.mtimeMs })
  }
  return files
}
