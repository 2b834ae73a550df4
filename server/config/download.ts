// Downloads small files whose address is in the configuration.

import { Effect, Schedule, Schema } from "effect"
import { errorMessage, rootCause } from "#server/runtime/error/text.ts"
import { fetchWithoutTimeout } from "#server/runtime/fetch-without-timeout.ts"

export class DownloadError extends Schema.TaggedError<DownloadError>()("DownloadError", {
  message: Schema.String,
  /** Undefined if there was no response. */
  status: Schema.optionalKey(Schema.Int)
}) {}

/** Retries after network errors and server errors, for at most `timeoutMs`. */
export const download = (
  url: string,
  { headers = {}, timeoutMs }: { readonly headers?: Readonly<Record<string, string>>; readonly timeoutMs: number }
) =>
  Effect.tryPromise({
    try: async (signal) => {
      const response = await fetchWithoutTimeout(url, { headers, signal })
      return { response, bytes: Buffer.from(await response.arrayBuffer()) }
    },
    // The message of an invalid header or address may quote a token, so it is only used for failed connections, which
    // have a cause.
    catch: (error) =>
      new DownloadError({
        message: error instanceof Error && error.cause ? errorMessage(rootCause(error)) : "the request is malformed"
      })
  }).pipe(
    Effect.flatMap(({ response: { ok, status }, bytes }) =>
      ok ? Effect.succeed(bytes) : Effect.fail(new DownloadError({ message: `status ${status}`, status }))
    ),
    Effect.retry({ schedule: Schedule.exponential("100 millis"), times: 2, while: isTransient }),
    Effect.timeoutOrElse({
      duration: timeoutMs,
      orElse: () => Effect.fail(new DownloadError({ message: `no answer within ${timeoutMs} ms` }))
    })
  )

const isTransient = ({ status }: DownloadError) => status === undefined || status === 429 || status >= 500
