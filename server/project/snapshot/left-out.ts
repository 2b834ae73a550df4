// Lists what a snapshot doesn't contain: ignored, large and unreadable files, and folders without tracked files. Only a
// file that is neither in the snapshot nor in this list is known not to have existed.

import { readdir } from "node:fs/promises"
import { Effect } from "effect"
import { decodeName, foldersOf, lookAt, pathOf, splitNames } from "#server/project/git/name.ts"
import { inside, type Repository } from "#server/project/git/repository.ts"
import { gitOutput } from "#server/project/git/run.ts"

export interface LeftOut {
  readonly files: ReadonlySet<string>
  /** Folders whose entries are all listed. */
  readonly folders: ReadonlySet<string>
  /**
   * Folders that could not be read or have too many entries, such as node_modules. They may have contained any file.
   */
  readonly unknown: ReadonlySet<string>
}

const maxEntriesPerFolder = 2000

/** Lists all files below the scope that are not in the repository's index. */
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

/**
 * Lists the files in untracked folders. Git only names the folder, but later patches must recognise new files in it.
 */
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
