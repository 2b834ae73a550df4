// Lists what a snapshot doesn't contain: ignored, large and unreadable files, and folders without tracked files. Only a
// file that is neither in the snapshot nor in this list is known not to have existed.

import type { Stats } from "node:fs"
import { readdir } from "node:fs/promises"
import { Effect } from "effect"
import { forEachLstat, parentFoldersOf, pathOf, splitNames } from "#server/project/git/name.ts"
import { gitOptionsFor, type Repository } from "#server/project/git/repository.ts"
import { gitOutput } from "#server/project/git/run.ts"
import { timestampStepMs } from "#server/project/snapshot/capture/fingerprint.ts"
import { decodeName } from "#server/runtime/file/name-bytes.ts"

/** Maps each file to a text that changes when the file does, or to undefined if there is no such file. */
export type Stamps = ReadonlyMap<string, string | undefined>

export interface LeftOut {
  readonly files: Stamps
  /** Folders whose entries are all listed. */
  readonly folders: ReadonlySet<string>
  /**
   * Folders that could not be read or have too many entries, such as node_modules. They may have contained any file.
   */
  readonly unknown: ReadonlySet<string>
}

const maxEntriesPerFolder = 2000

/** Lists all files below the scope that are not in the repository's index, and those of them that have changed since. */
export const listLeftOut = Effect.fnUntraced(function* (repository: Repository, scope: string, since: number) {
  const { worktree } = repository
  const output = yield* gitOutput(["ls-files", "--others", "--directory", "-z", "--", scope], gitOptionsFor(repository))
  const { files, ...rest } = yield* Effect.promise(() => expandFolders(worktree, splitNames(output)))
  const stamps = new Map<string, string | undefined>()
  const changed: string[] = []
  const note = (name: string, found?: Stats) => {
    stamps.set(name, stampOf(found))
    if (found !== undefined && found.ctimeMs > since - timestampStepMs(found.ctimeMs)) changed.push(name)
  }
  yield* Effect.promise(() => forEachLstat(worktree, files, note))
  return { leftOut: { files: stamps, ...rest } satisfies LeftOut, changed }
})

export const mayHaveExisted = ({ files, folders, unknown }: LeftOut, name: string) =>
  files.has(name) || folders.has(name) || [...parentFoldersOf(name), name].some((folder) => unknown.has(folder))

/**
 * Returns the left-out files that have changed since, those that are gone, and all missing files and folders. A file
 * that is no longer left out may be in the snapshot now, so it is looked for in the working tree.
 */
export const changesSince = Effect.fnUntraced(function* (worktree: string, before: LeftOut, after: LeftOut) {
  const isListed = (name: string) => after.files.has(name) || after.folders.has(name) || after.unknown.has(name)
  const unlisted = [...before.folders, ...before.unknown, ...before.files.keys()].filter((name) => !isListed(name))
  const present = yield* stampsOf(worktree, unlisted)
  const missing = new Set(unlisted.filter((name) => present.get(name) === undefined))
  const gone = [...before.unknown, ...before.files.keys()].filter((name) => missing.has(name))
  const changed = [...before.files]
    .filter(([name, stamp]) => !missing.has(name) && stamp !== (after.files.get(name) ?? present.get(name)))
    .map(([name]) => name)
  return { changed, gone, missing }
})

export const stampsOf = (worktree: string, names: readonly string[]): Effect.Effect<Stamps> =>
  Effect.promise(async () => {
    const stamps = new Map<string, string | undefined>()
    await forEachLstat(worktree, names, (name, found) => stamps.set(name, stampOf(found)))
    return stamps
  })

const stampOf = (found?: Stats) => found && `${found.size} ${found.mtimeMs}`

/**
 * Lists the files in untracked folders. Git only names the folder, but later patches must recognise new files in it.
 */
async function expandFolders(worktree: string, names: readonly string[]) {
  const files = names.filter((name) => !name.endsWith("/"))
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
        else files.push(name)
      }
    }
  }
  return { files, folders, unknown }
}

const entriesOf = (worktree: string, folder: string) =>
  readdir(pathOf(worktree, folder), { withFileTypes: true, encoding: "buffer" }).catch(() => undefined)
