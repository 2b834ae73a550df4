import { CancelledError } from "@tanstack/solid-query"
import { isUnanswered, serverErrorStatus } from "#renderer/sync/server/error.ts"

interface RetryOptions {
  attempts?: number
  delay?: number
  factor?: number
  maxDelay?: number
  retryIf?: (failure: unknown) => boolean
}

export async function retry<Result>(run: () => Promise<Result>, options: RetryOptions = {}): Promise<Result> {
  const { attempts = 3, delay = 500, factor = 2, maxDelay = 10_000, retryIf = isTransient } = options
  for (let attempt = 0; ; attempt++) {
    try {
      return await run()
    } catch (failure) {
      if (attempt + 1 >= attempts || !retryIf(failure)) throw failure
    }
    await new Promise((resume) => setTimeout(resume, Math.min(delay * factor ** attempt, maxDelay)))
  }
}

/** Returns whether there was no response, or only that of a proxy that couldn't reach the server. */
export function isTransient(failure: unknown) {
  const status = serverErrorStatus(failure)
  return status === 502 || status === 503 || status === 504 || isUnanswered(failure)
}

/** Returns whether the query cache or the caller has cancelled the request. */
export const isCancelled = (failure: unknown) =>
  failure instanceof CancelledError || (failure instanceof Error && failure.name === "AbortError")
