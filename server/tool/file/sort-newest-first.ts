import { stat } from "node:fs"
import { Effect } from "effect"

/** Other work of the server gets a turn between the batches. */
const batchSize = 256

/** Sorts files by modification time and leaves out those that no longer exist. */
export const sortNewestFirst = Effect.fnUntraced(function* (paths: readonly string[]) {
  const dated: DatedFile[] = []
  for (let at = 0; at < paths.length; at += batchSize) dated.push(...(yield* datesOf(paths.slice(at, at + batchSize))))
  return dated
    .toSorted((one, other) => other.modifiedMs - one.modifiedMs || (one.path < other.path ? -1 : 1))
    .map(({ path }) => path)
})

interface DatedFile {
  readonly path: string
  readonly modifiedMs: number
}

/** Uses plain callbacks, because fibers or promises for 100,000 files would take longer than the disk. */
const datesOf = (paths: readonly string[]) =>
  Effect.callback<readonly DatedFile[]>((resume) => {
    const dated: DatedFile[] = []
    let unreadCount = paths.length
    for (const path of paths) {
      stat(path, (error, found) => {
        if (error === null) dated.push({ path, modifiedMs: found.mtimeMs })
        if (--unreadCount === 0) resume(Effect.succeed(dated))
      })
    }
  })
