/** The worker can't be started, or has failed too often. */
export class MarkdownWorkerUnavailableError extends Error {}

/** A newer request for the same key has replaced this one. */
export class MarkdownWorkerSupersededError extends Error {}

/** The request's key was disposed before the answer arrived. */
export class MarkdownWorkerDisposedError extends Error {}

/** Whether an error needs no log entry: nothing awaits the answer any more, or the failure is already logged. */
export const isExpected = (error: unknown) =>
  error instanceof MarkdownWorkerUnavailableError ||
  error instanceof MarkdownWorkerSupersededError ||
  error instanceof MarkdownWorkerDisposedError
