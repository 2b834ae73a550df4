// The paths of a git repository, and the errors of operations on it.

import { relative } from "node:path"
import { Effect, Schema } from "effect"
import { errorMessage } from "#server/runtime/error/text.ts"
import { withSlashes } from "#server/runtime/file/path.ts"

export interface Repository {
  /** Root of the working tree. */
  readonly worktree: string
  /** The git directory of this working tree. */
  readonly gitDirectory: string
  /** The git directory that all working trees of the repository share. */
  readonly commonDirectory: string
}

class OperationError extends Schema.TaggedError<OperationError>()("Git.OperationError", {
  operation: Schema.Literals(["create", "refresh", "write_tree", "list_files", "diff", "restore"]),
  message: Schema.String,
  directory: Schema.optionalKey(Schema.String),
  cause: Schema.optionalKey(Schema.Defect())
}) {}

export class PatchError extends Schema.TaggedError<PatchError>()("Git.PatchError", {
  operation: Schema.Literals(["capture", "apply", "reset"]),
  directory: Schema.String,
  message: Schema.String,
  cause: Schema.optionalKey(Schema.Defect())
}) {}

/** Adds the name of the operation to errors of its steps. */
export const mapToOperationError =
  (operation: OperationError["operation"]) =>
  <A>(work: Effect.Effect<A, Error>) =>
    Effect.mapError(work, (cause) => new OperationError({ operation, message: errorMessage(cause), cause }))

/** Options for git where the git directory is outside of the working tree. */
export const gitOptionsFor = ({ worktree, gitDirectory }: Repository, environment?: NodeJS.ProcessEnv) => ({
  cwd: worktree,
  environment: { GIT_DIR: gitDirectory, GIT_WORK_TREE: worktree, ...environment }
})

/** Returns a path relative to the working tree, with slashes; "." for its root. */
export const scopeOf = (worktree: string, path: string) => withSlashes(relative(worktree, path)) || "."
