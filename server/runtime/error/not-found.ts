import { Schema } from "effect"

/** A session, message or document that does not exist. */
export class NotFoundError extends Schema.TaggedError<NotFoundError>()("NotFoundError", {
  message: Schema.String,
  /** Set if it is the session that doesn't exist. */
  sessionID: Schema.optionalKey(Schema.String)
}) {}

export const sessionNotFound = (sessionID: string) =>
  new NotFoundError({ sessionID, message: `Session not found: ${sessionID}` })
