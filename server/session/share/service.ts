// Client of the share service, which builds a public page from the records that it receives.
//
//   POST   {service}/share       makes an empty copy, and answers {id, secret, url}
//   PUT    {service}/share/{id}  {items} are now the whole conversation
//   PATCH  {service}/share/{id}  {items} are new, or replace those with the same key
//   DELETE {service}/share/{id}  withdraws the copy
//
// The last three need the secret as a bearer token.

import { Effect, Schema } from "effect"
import { isWebAddress } from "#common/network/web-address.ts"
import { errorMessage, rootCause } from "#server/runtime/error/text.ts"
import { fetchWithoutTimeout } from "#server/runtime/fetch-without-timeout.ts"
import type { ShareItem } from "#server/session/share/item.ts"

const text = Schema.String

/** The share service can't be reached, or refuses. */
export class ShareServiceError extends Schema.TaggedError<ShareServiceError>()("ShareServiceError", {
  message: text,
  cause: Schema.optionalKey(Schema.Defect())
}) {}

/** The copy of a conversation on the service. */
export interface Share {
  /** The address for changes. It stays the same when the settings name another service. */
  readonly address: string
  readonly secret: string
  /** The public page. */
  readonly url: string
}

const CreatedShare = Schema.Struct({ id: text, secret: text, url: text.check(Schema.makeFilter(isWebAddress)) })

/** Long enough for a conversation with many pictures. */
const timeoutMs = 120_000

const sendRequest = (method: string, url: string, secret?: string, items?: readonly ShareItem[]) =>
  Effect.tryPromise({
    try: (signal) =>
      fetchWithoutTimeout(url, {
        method,
        headers: {
          accept: "application/json",
          ...(secret !== undefined && { authorization: `Bearer ${secret}` }),
          ...(items !== undefined && { "content-type": "application/json" })
        },
        signal: AbortSignal.any([signal, AbortSignal.timeout(timeoutMs)]),
        ...(items !== undefined && { body: JSON.stringify({ items }) })
      }),
    catch: (cause) => {
      const reason = cause instanceof Error ? errorMessage(rootCause(cause)) : String(cause)
      return new ShareServiceError({ message: `Could not reach the share service: ${reason}`, cause })
    }
  }).pipe(
    Effect.filterOrFail(
      // A copy that no longer exists counts as withdrawn.
      ({ ok, status }) => ok || (method === "DELETE" && [404, 410].includes(status)),
      ({ status }) => new ShareServiceError({ message: `The share service answered with status ${status}` })
    )
  )

export const ShareService = {
  create: Effect.fnUntraced(function* (service: string) {
    const shares = `${service.replace(/\/+$/, "")}/share`
    const response = yield* sendRequest("POST", shares)
    const { id, secret, url } = yield* Effect.tryPromise(() => response.json()).pipe(
      Effect.flatMap(Schema.decodeUnknownEffect(CreatedShare)),
      // The decoder's error message could quote the secret.
      Effect.mapError(() => new ShareServiceError({ message: "The share service gave an unreadable answer" }))
    )
    return { address: `${shares}/${encodeURIComponent(id)}`, secret, url } satisfies Share
  }),
  replace: ({ address, secret }: Share, items: readonly ShareItem[]) =>
    sendWithoutAnswer("PUT", address, secret, items),
  update: ({ address, secret }: Share, items: readonly ShareItem[]) =>
    sendWithoutAnswer("PATCH", address, secret, items),
  remove: ({ address, secret }: Share) => sendWithoutAnswer("DELETE", address, secret)
}

/** Cancels the body of the response. Unread, it would keep the connection open. */
const sendWithoutAnswer = (...request: Parameters<typeof sendRequest>) =>
  Effect.flatMap(sendRequest(...request), ({ body }) => Effect.ignore(Effect.tryPromise(async () => body?.cancel())))
