// Some disks ignore letter case. If a file was renamed from "Thesis.tex" to "thesis.tex" there, it still exists under both
// names, so that a snapshot lists the new one as another file. Deleting that would delete the only one.

import { existsSync, readdirSync } from "node:fs"
import { basename, dirname, join } from "node:path"
import { Effect } from "effect"
import type { Change } from "#server/project/git/diff.ts"
import { pathOf, splitNames } from "#server/project/git/name.ts"
import { gitOptionsFor, type Repository } from "#server/project/git/repository.ts"
import { gitOutput } from "#server/project/git/run.ts"

/** Maps the new names among the deleted files to the old ones. */
export const findOldSpellings = Effect.fnUntraced(function* (repository: Repository, deleted: readonly Change[]) {
  const spellings = new Map<string, string>()
  const respelled = deleted.filter(({ path }) => existsInOtherCase(repository.worktree, path))
  if (respelled.length === 0) return spellings
  const deletedNames = new Set(deleted.map(({ path }) => path))
  const listed = splitNames(yield* gitOutput(["ls-files", "-z"], gitOptionsFor(repository)))
  const remaining = new Map(
    listed.filter((name) => !deletedNames.has(name)).map((name) => [name.toLowerCase(), name] as const)
  )
  for (const { path } of respelled) {
    const oldName = remaining.get(path.toLowerCase())
    if (oldName !== undefined) spellings.set(path, oldName)
  }
  return spellings
})

function existsInOtherCase(worktree: string, name: string) {
  const own = basename(name)
  const other = own === own.toLowerCase() ? own.toUpperCase() : own.toLowerCase()
  const folder = dirname(name)
  if (other === own || !existsSync(pathOf(worktree, join(folder, other)))) return false
  return !readdirSync(pathOf(worktree, folder)).includes(other)
}
