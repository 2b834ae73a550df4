// Runs work that a large or hostile file could make endless, in a worker that is terminated if it takes too long.

import type { Sheet } from "#renderer/content/artifact/sheet/sheet.ts"
import type { OldFile, OldKind } from "#renderer/content/artifact/worker/old-office.ts"
import type { LargePicture } from "#renderer/content/artifact/worker/picture.ts"
import type { JobAnswer } from "#renderer/content/artifact/worker/serve.ts"

/**
 * Counted from the start of the worker, so loading its module uses up part of the 30 seconds.
 */
const TIME_LIMIT_MS = 30_000

/**
 * `page` counts from 0, as the worker takes it as an index, while `pages` is the number of pages
 * in the whole file.
 */
export const tiffPreview = createWorkerJob<{ bytes: Uint8Array; page: number }, { blob: Blob; pages: number }>(
  () => new Worker(new URL("./tiff.ts", import.meta.url), { type: "module" })
)

export const shrinkPicture = createWorkerJob<LargePicture, string>(
  () => new Worker(new URL("./picture.ts", import.meta.url), { type: "module" })
)

export const renderMarkdown = createWorkerJob<string, string>(
  () => new Worker(new URL("./markdown.ts", import.meta.url), { type: "module" })
)

export const readWorkbook = createWorkerJob<Uint8Array, Sheet[]>(
  () => new Worker(new URL("./workbook.ts", import.meta.url), { type: "module" })
)

export const completeWordFile = createWorkerJob<Uint8Array, ArrayBuffer>(
  () => new Worker(new URL("./word.ts", import.meta.url), { type: "module" })
)

/**
 * The job is created within the call because a constant could not keep `Kind` open: this way the
 * result's type follows from the kind.
 */
export const readOldOfficeFile = <Kind extends OldKind>(kind: Kind, bytes: Uint8Array, signal: AbortSignal) =>
  createWorkerJob<{ kind: Kind; bytes: Uint8Array }, OldFile<Kind>>(
    () => new Worker(new URL("./old-office.ts", import.meta.url), { type: "module" })
  )({ kind, bytes }, signal)

/**
 * Each call gets a worker of its own, so ending one job leaves the others running. Whichever comes
 * first settles the promise: answer, error, time limit or abort. Later ones have no effect.
 */
export function createWorkerJob<Input, Output>(spawn: () => Worker) {
  return (input: Input, signal: AbortSignal) => {
    // The listener below would not hear an abort that has already happened.
    signal.throwIfAborted()
    const { promise, resolve, reject } = Promise.withResolvers<Output>()
    const worker = spawn()
    const timer = setTimeout(() => reject(new Error("size")), TIME_LIMIT_MS)
    const abort = () => reject(signal.reason)
    signal.addEventListener("abort", abort)
    // Catches what the worker can't answer itself, such as an error while its module loads.
    worker.onerror = (event) => reject(new Error(event.message))
    worker.onmessage = ({ data }: MessageEvent<JobAnswer<Output>>) =>
      "failure" in data ? reject(new Error(data.failure)) : resolve(data.value)
    // Without a transfer list the input is copied, so the caller can go on using its bytes.
    worker.postMessage(input)
    // Rejecting alone would leave an endless job running; terminating the worker stops it.
    return promise.finally(() => {
      clearTimeout(timer)
      signal.removeEventListener("abort", abort)
      worker.terminate()
    })
  }
}
