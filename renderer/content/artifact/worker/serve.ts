/**
 * Connects a worker's task to its caller: each incoming message is handed to the work, and its
 * value or its error's text is posted back.
 */
export type JobAnswer<Output> = { value: Output } | { failure: string }

/** The worker's side of a job in `jobs.ts`. */
export function serveWorkerJob<Input, Output>(work: (input: Input) => Promise<Output>) {
  const answer = (message: JobAnswer<Output>) => postMessage(message)
  addEventListener("message", ({ data }: MessageEvent<Input>) => {
    work(data).then(
      (value) => answer({ value }),
      (error: unknown) => answer({ failure: error instanceof Error ? error.message : String(error) })
    )
  })
}
