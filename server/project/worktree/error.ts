// The errors of operations on worktrees.

import { Effect, Schema } from "effect"

const fields = { message: Schema.String }

export class NotGitError extends Schema.TaggedError<NotGitError>()("WorktreeNotGitError", fields) {}
export class ListFailedError extends Schema.TaggedError<ListFailedError>()("WorktreeListFailedError", fields) {}
export class CreateFailedError extends Schema.TaggedError<CreateFailedError>()("WorktreeCreateFailedError", fields) {}
export class RemoveFailedError extends Schema.TaggedError<RemoveFailedError>()("WorktreeRemoveFailedError", fields) {}
export class ResetFailedError extends Schema.TaggedError<ResetFailedError>()("WorktreeResetFailedError", fields) {}

/** Converts every error to the given one, and keeps its message. */
export const mapErrorTo =
  <Failure>(Failure: new (fields: { readonly message: string }) => Failure) =>
  <A, R>(work: Effect.Effect<A, Error, R>) =>
    Effect.mapError(work, ({ message }) => new Failure({ message }))
