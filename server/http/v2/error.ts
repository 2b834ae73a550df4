// The errors of requests for sessions of the second runtime.

import { Effect, Schema } from "effect"
import type { SessionNotFoundError as MissingSession } from "#server/history/v2/store.ts"
import { InvalidRequestError } from "#server/http/error.ts"
import type { SessionBusyError as BusySession } from "#server/session/run-state.ts"
import type { CommandNotFoundError } from "#server/session/v2/command.ts"
import type { MessageNotFoundError as MissingMessage } from "#server/session/v2/revert.ts"
import type { InputConflictError } from "#server/session/v2/session.ts"

const text = Schema.String

export class SessionNotFoundError extends Schema.TaggedError<SessionNotFoundError>()(
  "SessionNotFoundError",
  { sessionID: text, message: text },
  { httpApiStatus: 404 }
) {}

export class MessageNotFoundError extends Schema.TaggedError<MessageNotFoundError>()(
  "MessageNotFoundError",
  { sessionID: text, messageID: text, message: text },
  { httpApiStatus: 404 }
) {}

export class SessionBusyError extends Schema.TaggedError<SessionBusyError>()(
  "SessionBusyError",
  { sessionID: text, message: text },
  { httpApiStatus: 409, identifier: "SessionIsRunningError" }
) {}

export class InvalidCursorError extends Schema.TaggedError<InvalidCursorError>()(
  "InvalidCursorError",
  { message: text },
  { httpApiStatus: 400 }
) {}

/** The log contains the details under the same reference. */
export class UnknownError extends Schema.TaggedError<UnknownError>()(
  "UnknownError",
  { message: text, ref: text },
  { httpApiStatus: 500, identifier: "UnexpectedError" }
) {}

export const sessionNotFound = (sessionID: string) =>
  new SessionNotFoundError({ sessionID, message: `Session not found: ${sessionID}` })

const apiErrors = {
  "Session.NotFoundError": ({ sessionID }: MissingSession) => sessionNotFound(sessionID),
  "Session.MessageNotFoundError": ({ sessionID, messageID }: MissingMessage) =>
    new MessageNotFoundError({ sessionID, messageID, message: `Message not found: ${messageID}` }),
  SessionBusyError: ({ sessionID, message }: BusySession) => new SessionBusyError({ sessionID, message }),
  "Session.InputConflictError": ({ inputID }: InputConflictError) =>
    new InvalidRequestError({ message: `Another message has this identifier: ${inputID}`, field: "id" }),
  "CommandV2.NotFoundError": ({ command, available }: CommandNotFoundError) =>
    new InvalidRequestError({
      message: `Command not found: "${command}". Available commands: ${available.join(", ")}`,
      field: "command"
    })
}
type ApiErrors = typeof apiErrors

type Translated<E> = E extends { readonly _tag: infer Tag extends keyof ApiErrors } ? ReturnType<ApiErrors[Tag]> : E

export const withApiErrors = <A, E, R>(work: Effect.Effect<A, E, R>) =>
  Effect.mapError(work, (error) => {
    const tag = typeof error === "object" && error !== null && "_tag" in error ? error._tag : undefined
    const translate = apiErrors[tag as keyof ApiErrors] as ((error: E) => unknown) | undefined
    return (translate === undefined ? error : translate(error)) as Translated<E>
  })
