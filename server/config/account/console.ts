// The HTTP requests to a console server.

import { Effect, Schema } from "effect"
import { errorMessage, rootCause } from "#server/runtime/error/text.ts"
import { fetchWithoutTimeout } from "#server/runtime/fetch-without-timeout.ts"

/**
 * The console has answered, but not usefully, or the request makes no sense for the stored
 * accounts. `message` is meant to be shown as it is.
 */
export class AccountServiceError extends Schema.TaggedError<AccountServiceError>()("AccountServiceError", {
  message: Schema.String,
  cause: Schema.optionalKey(Schema.Defect())
}) {}

/**
 * No response has arrived, for example because the connection was refused or the timeout passed
 * first.
 */
export class AccountTransportError extends Schema.TaggedError<AccountTransportError>()("AccountTransportError", {
  method: Schema.String,
  url: Schema.String,
  description: Schema.optionalKey(Schema.String),
  cause: Schema.optionalKey(Schema.Defect())
}) {
  /**
   * Computed from the fields, so it isn't part of the schema. Without a description, its line is
   * left out rather than left blank.
   */
  override get message() {
    return [
      `Could not reach ${this.method} ${this.url}.`,
      "This failed before the server returned an HTTP response.",
      ...(this.description === undefined ? [] : [this.description]),
      "Check your network, proxy, or VPN configuration and try again."
    ].join("\n")
  }
}

const text = Schema.String
const seconds = Schema.Finite
const tokens = { access_token: text, refresh_token: text, expires_in: seconds }

const DeviceAuth = Schema.Struct({
  device_code: text,
  user_code: text,
  verification_uri_complete: text,
  expires_in: seconds,
  interval: seconds
})
/**
 * Either tokens or a refusal. `Account.poll` tells them apart by the presence of `error`, so the
 * first form must not get a field of that name.
 */
const DeviceToken = Schema.Union([
  Schema.Struct({ ...tokens, token_type: Schema.Literal("Bearer") }),
  Schema.Struct({ error: text, error_description: Schema.optionalKey(text) })
])
const User = Schema.Struct({ id: text, email: text })
const Org = Schema.Struct({ id: text, name: text })
/**
 * Only the outer object is checked. The settings stay unknown values, which their reader must
 * validate.
 */
const RemoteConfig = Schema.Struct({ config: Schema.Record(text, Schema.Unknown) })

interface RequestOptions {
  readonly token?: string
  /**
   * Its presence also turns the request into a POST.
   */
  readonly body?: object
  /** Whether to parse the body of an error response, which contains the reason. */
  readonly parsesErrors?: boolean
  readonly timeoutMs?: number
}

/**
 * Sends a request and decodes the JSON answer. Without a response, it fails with
 * `AccountTransportError`, and after one with `AccountServiceError`. The status is checked before
 * the body is read, so an HTML error page is reported by its status. With `parsesErrors`, that
 * check is skipped, and such a page fails in decoding instead.
 */
function sendRequest<A>(schema: Schema.Codec<A, unknown>, url: string, options: RequestOptions) {
  const { token, body, parsesErrors = false, timeoutMs = 30_000 } = options
  const method = body === undefined ? "GET" : "POST"
  const headers = {
    accept: "application/json",
    ...(token !== undefined && { authorization: `Bearer ${token}` }),
    ...(body !== undefined && { "content-type": "application/json" })
  }
  // The request is aborted by whichever comes first: the interruption of the effect or the
  // timeout.
  return Effect.tryPromise({
    try: (signal) =>
      fetchWithoutTimeout(url, {
        method,
        headers,
        signal: AbortSignal.any([signal, AbortSignal.timeout(timeoutMs)]),
        ...(body !== undefined && { body: JSON.stringify(body) })
      }),
    catch: (cause) => {
      // The outer error of a failed fetch is often generic, so the description comes from its root
      // cause. The original error is kept as `cause`.
      const description = cause instanceof Error ? errorMessage(rootCause(cause)) : String(cause)
      return new AccountTransportError({ method, url, description, cause })
    }
  }).pipe(
    Effect.filterOrFail(
      ({ ok }) => ok || parsesErrors,
      ({ status }) => new AccountServiceError({ message: `The console answered with status ${status}` })
    ),
    Effect.flatMap((response) =>
      Effect.tryPromise(() => response.json()).pipe(
        Effect.flatMap(Schema.decodeUnknownEffect(schema)),
        // The decoder's message could quote a token.
        Effect.mapError(() => new AccountServiceError({ message: "Failed to decode response" }))
      )
    )
  )
}

/** The name under which the console has registered this program. */
const client_id = "kestrune"

/** The endpoints of a console server. */
export const Console = {
  startLogin: (server: string) => sendRequest(DeviceAuth, `${server}/auth/device/code`, { body: { client_id } }),
  // The console refuses a poll with an error status while the user hasn't finished, as with 400 in
  // the tests. Without `parsesErrors`, the reason in the body would be lost and waiting would look
  // like a failure.
  pollLogin: (server: string, device_code: string) =>
    sendRequest(DeviceToken, `${server}/auth/device/token`, {
      body: { grant_type: "urn:ietf:params:oauth:grant-type:device_code", device_code, client_id },
      parsesErrors: true
    }),
  // Uses the same endpoint as `pollLogin`, and `grant_type` tells them apart. Error bodies aren't
  // parsed here, so a refused renewal fails with its status.
  refresh: (server: string, refresh_token: string) =>
    sendRequest(Schema.Struct(tokens), `${server}/auth/device/token`, {
      body: { grant_type: "refresh_token", refresh_token, client_id }
    }),
  user: (server: string, token: string) => sendRequest(User, `${server}/account/user`, { token }),
  // Without a timeout, the default of 30 seconds in `sendRequest` applies.
  orgs: (server: string, token: string, timeoutMs?: number) =>
    sendRequest(Schema.Array(Org), `${server}/account/orgs`, { token, ...(timeoutMs !== undefined && { timeoutMs }) }),
  // The ID is encoded so that it stays one segment of the path: `a/b` becomes `a%2Fb`.
  config: (server: string, token: string, orgID: string, timeoutMs: number) =>
    sendRequest(RemoteConfig, `${server}/account/orgs/${encodeURIComponent(orgID)}/config`, { token, timeoutMs })
}
