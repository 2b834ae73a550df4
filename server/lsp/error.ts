import { Schema } from "effect"

/** A language server could not be installed or started, or a request to it failed. */
export class LSPError extends Schema.TaggedError<LSPError>()("LSPError", { message: Schema.String }) {}
