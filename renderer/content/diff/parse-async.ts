// Parses the diff of a long file in a worker: 20,000 lines would block the page for a fifth of a second.

import type { FileDiffMetadata } from "@pierre/diffs"
import { createWorkerJob } from "#renderer/content/artifact/worker/jobs.ts"
import { type ChangeSource, parseChange } from "#renderer/content/diff/patch.ts"

/** Up to this many characters, parsing is faster than starting a worker. */
const QUICK_LENGTH = 100_000

export const parseChangeAsync = async (source: ChangeSource, signal: AbortSignal) =>
  source.patch.length + (source.text?.length ?? 0) <= QUICK_LENGTH ? parseChange(source) : parseInWorker(source, signal)

const parseInWorker = createWorkerJob<ChangeSource, FileDiffMetadata>(
  () => new Worker(new URL("./worker.ts", import.meta.url), { type: "module" })
)
