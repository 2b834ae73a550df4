// Deletes old states of large files, each of which needs as much disk space as the file.

import { readdir, rm, stat, utimes } from "node:fs/promises"
import { join } from "node:path"
import { Effect } from "effect"
import { inside, type Repository } from "#server/project/git/repository.ts"
import { gitOutput } from "#server/project/git/run.ts"
import { largeFileBytes } from "#server/project/git/storage/refresh.ts"

interface State {
  readonly path: string
  readonly id: string
  readonly size: number
  readonly modifiedMs: number
}

/**
 * Deletes the oldest states of large files beyond a total of `maxBytes`. Current states are kept. The lock is taken
 * only after the states are listed.
 */
export const dropFormerStates = Effect.fnUntraced(function* (
  repository: Repository,
  locked: <A, E>(work: Effect.Effect<A, E>) => Effect.Effect<A, E | Error>,
  maxBytes: number
) {
  const states = yield* Effect.promise(() => largeStates(join(repository.gitDirectory, "objects")))
  if (states.length === 0) return
  yield* Effect.gen(function* () {
    const index = (yield* gitOutput(["ls-files", "--stage", "-z"], inside(repository))).toString("latin1")
    const present = new Set(Array.from(index.matchAll(/(?:^|\0)\d+ (\w+)/g), ([, id]) => id))
    const now = new Date()
    let bytes = 0
    for (const state of states.toSorted((one, other) => other.modifiedMs - one.modifiedMs)) {
      // Updates the timestamp of current states, so that it tells since when a state is outdated.
      if (present.has(state.id)) yield* Effect.promise(() => utimes(state.path, now, now).catch(() => {}))
      else if ((bytes += state.size) > maxBytes) yield* Effect.promise(() => rm(state.path, { force: true }))
    }
  }).pipe(locked)
})

async function largeStates(objects: string) {
  const states: State[] = []
  // The folder is missing if the first snapshot has failed.
  for (const folder of await readdir(objects).catch(() => [])) {
    if (folder.length !== 2) continue
    for (const name of await readdir(join(objects, folder))) {
      const path = join(objects, folder, name)
      const found = await stat(path).catch(() => undefined)
      if (found === undefined || found.size <= largeFileBytes) continue
      states.push({ path, id: folder + name, size: found.size, modifiedMs: found.mtimeMs })
    }
  }
  return states
}
