import { Schema } from "effect"

/** A session, message or document that does not exist. */
export class NotFoundError extends Schema.TaggedError<NotFoundError>()("NotFoundError", { message: Schema.String }) {}
