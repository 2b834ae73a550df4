/** The worker can't be created, or has failed once too often. */
export class MarkdownWorkerUnavailableError extends Error {}

/** A newer request for the same key took this one's place. */
export class MarkdownWorkerSupersededError extends Error {}

/** The request's key was disposed before the answer came. */
export class MarkdownWorkerDisposedError extends Error {}

/** Nobody waits for the answer any more, or the failure has been logged where it happened. */
export const isExpected = (error: unknown) =>
  error instanceof MarkdownWorkerUnavailableError ||
  error instanceof MarkdownWorkerSupersededError ||
  error instanceof MarkdownWorkerDisposedError
