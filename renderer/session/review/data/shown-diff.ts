// The diff of one file. Shows its first changed lines at once, and the whole file as soon as that is loaded.

import type { FileDiffMetadata } from "@pierre/diffs"
import { batch, createEffect, createMemo, createSignal, on, onCleanup, untrack } from "solid-js"
import { textOfFile } from "#renderer/content/artifact/artifact-content.ts"
import { parseChangeAsync } from "#renderer/content/diff/parse-async.ts"
import { parseChange, patchHead } from "#renderer/content/diff/patch.ts"
import { type Change, lacksLines } from "#renderer/session/review/data/change.ts"
import type { Review } from "#renderer/session/review/session-review-controller.ts"
import { useSDK } from "#renderer/sync/sdk.ts"

/** More than fit into the tallest window. */
const FIRST_LINES = 200

/** Caches parsed diffs by record, which is replaced when the file changes. */
const wholeDiffs = new WeakMap<Change, FileDiffMetadata>()

/**
 * When the file changes, the old diff stays visible until the new one has loaded, so that the scroll position is kept.
 */
export function createShownDiff(review: Review, path: string) {
  const sdk = useSDK()
  const findChange = () => review.diffs().find(({ file }) => file === path)
  const listedChange = createMemo<Change>((known) => findChange() ?? known, untrack(findChange)!)
  const firstChange = untrack(listedChange)
  const [change, setChange] = createSignal(firstChange)
  const [fileDiff, setFileDiff] = createSignal(
    wholeDiffs.get(firstChange) ?? parseChange({ path, patch: patchHead(firstChange.patch, FIRST_LINES) })
  )
  const [loading, setLoading] = createSignal(true)
  const [failure, setFailure] = createSignal<unknown>()
  const [attempt, retry] = createSignal(undefined, { equals: false })

  async function load(record: Change, signal: AbortSignal) {
    const next = lacksLines(record) ? { ...record, patch: (await review.loadPatch(record)) ?? "" } : record
    // A file without lines is loaded after every change of the list, so its patch may be the same.
    if (next !== record && !loading() && !failure() && next.patch === change().patch) return
    // If the file can't be read, the changes are shown without the lines between them.
    let readError: unknown
    const keepReadError = (error: unknown) => void (readError = logLoadFailure(error))
    const parsed =
      wholeDiffs.get(next) ??
      (await parseChangeAsync({ path, patch: next.patch, text: await readText(next).catch(keepReadError) }, signal))
    if (!parsed.isPartial) wholeDiffs.set(next, parsed)
    if (signal.aborted) return
    batch(() => {
      setChange(next)
      setFileDiff(parsed)
      finishLoading(readError)
    })
  }

  async function readText(record: Change) {
    // The patch of an added or deleted file already contains the whole text.
    if (record.status !== "modified" || record.additions + record.deletions === 0 || lacksLines(record)) return
    const { data } = await sdk().client.file.read({ path })
    return data.omittedSize === undefined ? textOfFile(data) : undefined
  }

  function finishLoading(error: unknown) {
    setFailure(() => error)
    setLoading(false)
  }

  function logLoadFailure(error: unknown) {
    console.warn("[session-review] failed to load the diff of a file", { path, error })
    return error
  }

  createEffect(
    on([listedChange, attempt], ([record]) => {
      const controller = new AbortController()
      onCleanup(() => controller.abort())
      load(record, controller.signal).catch(
        (error) => controller.signal.aborted || finishLoading(logLoadFailure(error))
      )
    })
  )
  return { change, fileDiff, loading, failure, retry: () => retry() }
}
