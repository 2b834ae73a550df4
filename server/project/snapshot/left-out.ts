// What was on the disk beside a snapshot: ignored, large and unreadable files, and folders without a kept file.
// Only what is neither in the snapshot nor here is known not to have existed.

import { readdir } from "node:fs/promises"
import { Effect } from "effect"
import { decodeName, foldersOf, lookAt, pathOf, splitNames } from "#server/project/git/name.ts"
import { inside, type Repository } from "#server/project/git/repository.ts"
import { gitOutput } from "#server/project/git/run.ts"

export interface LeftOut {
  readonly files: ReadonlySet<string>
  /** Folders whose entries are all listed. */
  readonly folders: ReadonlySet<string>
  /** Folders that could not be read or hold too much, such as node_modules. Anything may have been in them. */
  readonly unknown: ReadonlySet<string>
}

const maxEntriesPerFolder = 2000

/** Everything below the scope that the repository's index does not name. */
export const listLeftOut = Effect.fnUntraced(function* (repository: Repository, scope: string) {
  const output = yield* gitOutput(["ls-files", "--others", "--directory", "-z", "--", scope], inside(repository))
  return yield* Effect.promise(() => expand(repository.worktree, splitNames(output)))
})

export const mayHaveExisted = ({ files, folders, unknown }: LeftOut, name: string) =>
  files.has(name) || folders.has(name) || [...foldersOf(name), name].some((folder) => unknown.has(folder))

export const stampsOf = (worktree: string, names: readonly string[]) =>
  Effect.promise(async () => {
    const found = await Promise.all(names.map((name) => lookAt(worktree, name)))
    return new Map(names.map((name, index) => [name, `${found[index]?.size} ${found[index]?.mtimeMs}`]))
  })

/** Git names a folder without any indexed file as a whole, but a file that is put into it later is new all the same. */
async function expand(worktree: string, names: readonly string[]): Promise<LeftOut> {
  const files = new Set(names.filter((name) => !name.endsWith("/")))
  const folders = new Set<string>()
  const unknown = new Set<string>()
  for (const top of names.filter((name) => name.endsWith("/"))) {
    const queue = [top.slice(0, -1)]
    let count = 0
    for (const folder of queue) {
      const entries = count < maxEntriesPerFolder ? await entriesOf(worktree, folder) : undefined
      if (entries === undefined) {
        unknown.add(folder)
        continue
      }
      folders.add(folder)
      count += entries.length
      for (const entry of entries) {
        const name = `${folder}/${decodeName(entry.name)}`
        if (name.endsWith("/.git")) unknown.add(name)
        else if (entry.isDirectory()) queue.push(name)
        else files.add(name)
      }
    }
  }
  return { files, folders, unknown }
}

const entriesOf = (worktree: string, folder: string) =>
  readdir(pathOf(worktree, folder), { withFileTypes: true, encoding: "buffer" }).catch(() => undefined)
