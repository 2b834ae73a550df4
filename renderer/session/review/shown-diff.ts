// The diff of one file: its listed lines at once, and the rest of the file as soon as that is read.

import type { FileDiffMetadata } from "@pierre/diffs"
import { batch, createEffect, createMemo, createSignal, on, onCleanup, untrack } from "solid-js"
import { fileDiffFromPatch, fileDiffWithin } from "#renderer/review/diff/patch.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { type Change, lacksLines } from "./change.ts"
import type { Review } from "./review.tsx"

/** A longer patch takes more time to parse than its file to arrive, so it is parsed only once, with the file. */
const QUICK_PATCH_LENGTH = 100_000

/** A record lives for as long as its file doesn't change. */
const wholeDiffs = new WeakMap<Change, FileDiffMetadata>()

/** When the file changes again, the old lines stay until the new ones are whole, so that she keeps her place. */
export function createShownDiff(review: Review, path: string) {
  const sdk = useSDK()
  const find = () => review.diffs().find(({ file }) => file === path)
  const listed = createMemo<Change>((known) => find() ?? known, untrack(find)!)
  const partialDiff = (patch: string) => fileDiffFromPatch(path, patch, { partial: true })
  const first = untrack(listed)
  const [change, setChange] = createSignal(first)
  const isQuick = first.patch.length <= QUICK_PATCH_LENGTH
  const [fileDiff, setFileDiff] = createSignal(wholeDiffs.get(first) ?? partialDiff(isQuick ? first.patch : ""))
  const [loading, setLoading] = createSignal(true)
  const [failure, setFailure] = createSignal<unknown>()
  const [attempt, retry] = createSignal(undefined, { equals: false })

  async function readWhole({ patch, status, additions, deletions }: Change) {
    // The patch of an added or deleted file holds all of it.
    if (status !== "modified" || additions + deletions === 0) return undefined
    const { data } = await sdk().client.file.read({ path })
    return data.type === "text" ? fileDiffWithin(path, patch, data.content) : undefined
  }

  async function load(record: Change) {
    let [isCurrent, next, whole] = [true, record, wholeDiffs.get(record)]
    let failed: unknown
    onCleanup(() => (isCurrent = false))
    setLoading(true)
    try {
      if (lacksLines(next)) next = { ...next, patch: (await review.loadPatch(next)) ?? "" }
      if (!lacksLines(next)) whole ??= await readWhole(next)
      if (whole) wholeDiffs.set(next, whole)
    } catch (error) {
      console.warn("[session-review] failed to load the diff of a file", { path, error })
      failed = error
    }
    if (!isCurrent) return
    batch(() => {
      setChange(next)
      setFileDiff(whole ?? partialDiff(next.patch))
      setFailure(() => failed)
      setLoading(false)
    })
  }

  createEffect(on([listed, attempt], ([record]) => void load(record)))
  return { change, fileDiff, loading, failure, retry: () => retry() }
}
