// Sends requests to the agent server of a workspace.

import { Effect, Schema } from "effect"
import type { WorkspaceTarget } from "#server/config/plugin/hooks.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { fetchWithoutTimeout } from "#server/runtime/fetch-without-timeout.ts"

export type RemoteTarget = Extract<WorkspaceTarget, { readonly type: "remote" }>

class SyncHttpError extends Schema.TaggedError<SyncHttpError>()("SyncHttpError", {
  message: Schema.String,
  status: Schema.Int,
  body: Schema.String
}) {}

interface RemoteRequest {
  readonly path: string
  /** Sent as JSON in a POST request. Without a body, the request is a GET. */
  readonly body?: unknown
}

const remoteURL = ({ url }: RemoteTarget, path: string) => url.replace(/\/+$/, "") + path

/** A server that doesn't begin its response in this time counts as unreachable. */
const responseTimeout = "30 seconds"

const withResponseTimeout = (request: (signal: AbortSignal) => Promise<Response>) =>
  Effect.tryPromise({ try: request, catch: (cause) => unreachableError(cause) }).pipe(
    Effect.interruptible,
    Effect.timeoutOrElse({
      duration: responseTimeout,
      orElse: () => Effect.fail(unreachableError("it does not answer"))
    })
  )

function unreachableError(cause: unknown) {
  const reason = cause instanceof Error && cause.cause !== undefined ? cause.cause : cause
  return new Error(`The server of the workspace can't be reached: ${errorMessage(reason)}`, { cause })
}

/** Returns any response, whatever its status. */
const sendRequest = (target: RemoteTarget, { path, body }: RemoteRequest) =>
  withResponseTimeout((signal) =>
    fetchWithoutTimeout(remoteURL(target, path), {
      signal,
      headers: { ...(body !== undefined && { "content-type": "application/json" }), ...target.headers },
      ...(body !== undefined && { method: "POST", body: JSON.stringify(body) })
    })
  )

/** Opens a streaming response, which is cancelled when the scope closes. */
export const openStream = Effect.fnUntraced(function* (target: RemoteTarget, path: string) {
  const controller = yield* Effect.acquireRelease(
    Effect.sync(() => new AbortController()),
    (controller) => Effect.sync(() => controller.abort())
  )
  const { signal } = controller
  const response = yield* withResponseTimeout(() =>
    fetchWithoutTimeout(remoteURL(target, path), { signal, headers: target.headers })
  )
  if (response.ok) return { signal, response }
  const { status } = response
  return yield* new SyncHttpError({ message: `Workspace stream HTTP failure: ${status}`, status, body: "" })
})

const textOf = (response: Response) =>
  Effect.tryPromise({ try: () => response.text(), catch: (error) => error as Error })

/** Returns a successful response. For any other status, fails with a message that begins with `failure`. */
export const askForSuccess = Effect.fnUntraced(function* (
  target: RemoteTarget,
  request: RemoteRequest,
  failure: string
) {
  const response = yield* sendRequest(target, request)
  if (response.ok) return response
  const body = yield* Effect.orElseSucceed(textOf(response), () => "")
  const { status } = response
  return yield* new SyncHttpError({ message: `${failure}${status} ${body}`, status, body })
})

export const askForText = (...request: Parameters<typeof askForSuccess>) =>
  Effect.flatMap(askForSuccess(...request), textOf)
