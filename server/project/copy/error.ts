/*
 * Defines the ways in which copying a project can fail, as tagged errors that Effect can tell
 * apart with `catchTag`. Most carry only the directory or strategy concerned and derive their
 * message from it, while `ForceRequiredError` is given its message. `CopyError` joins them with
 * git's own errors into the type that strategies declare.
 */
import { Schema } from "effect"
import type { GitError } from "#server/project/git/run.ts"

const at = { directory: Schema.String }

export class SourceDirectoryNotFoundError extends Schema.TaggedError<SourceDirectoryNotFoundError>()(
  "ProjectCopy.SourceDirectoryNotFoundError",
  at
) {
  override get message() {
    return `Project copy source not found: ${this.directory}`
  }
}

export class DestinationExistsError extends Schema.TaggedError<DestinationExistsError>()(
  "ProjectCopy.DestinationExistsError",
  at
) {
  override get message() {
    return `Project copy destination already exists: ${this.directory}`
  }
}

export class DirectoryUnavailableError extends Schema.TaggedError<DirectoryUnavailableError>()(
  "ProjectCopy.DirectoryUnavailableError",
  at
) {
  override get message() {
    return `Project copy directory unavailable: ${this.directory}`
  }
}

/**
 * The message is a getter, so it is built from the field and isn't passed to the constructor.
 */
export class InvalidDirectoryError extends Schema.TaggedError<InvalidDirectoryError>()(
  "ProjectCopy.InvalidDirectoryError",
  at
) {
  override get message() {
    return `Invalid project copy directory: ${this.directory}`
  }
}

export class StrategyUnavailableError extends Schema.TaggedError<StrategyUnavailableError>()(
  "ProjectCopy.StrategyUnavailableError",
  { strategy: Schema.String }
) {
  override get message() {
    return `Project copy strategy unavailable: ${this.strategy}`
  }
}

/** The copy contains uncommitted changes. */
export class ForceRequiredError extends Schema.TaggedError<ForceRequiredError>()("ProjectCopy.ForceRequiredError", {
  message: Schema.String
}) {}

/**
 * An error added above must also be added here before a strategy may fail with it.
 */
export type CopyError =
  | SourceDirectoryNotFoundError
  | DestinationExistsError
  | DirectoryUnavailableError
  | InvalidDirectoryError
  | StrategyUnavailableError
  | ForceRequiredError
  | GitError
