import { stat } from "node:fs"
import { Effect } from "effect"

/** So many files are looked at together; other work has its turn in between. */
const batchSize = 256

/** Sorts files by their last change, and leaves out those that have gone. */
export const newestFirst = Effect.fnUntraced(function* (paths: readonly string[]) {
  const dated: Dated[] = []
  for (let at = 0; at < paths.length; at += batchSize) dated.push(...(yield* datesOf(paths.slice(at, at + batchSize))))
  return dated
    .toSorted((one, other) => other.modifiedMs - one.modifiedMs || (one.path < other.path ? -1 : 1))
    .map(({ path }) => path)
})

interface Dated {
  readonly path: string
  readonly modifiedMs: number
}

/** By plain callbacks: for 100,000 files, a fiber or a promise each would cost more than the disk. */
const datesOf = (paths: readonly string[]) =>
  Effect.callback<readonly Dated[]>((resume) => {
    const dated: Dated[] = []
    let left = paths.length
    for (const path of paths) {
      stat(path, (error, found) => {
        if (error === null) dated.push({ path, modifiedMs: found.mtimeMs })
        if (--left === 0) resume(Effect.succeed(dated))
      })
    }
  })
