import { Schema } from "effect"

/** A language server could not be installed, started or asked. */
export class LSPError extends Schema.TaggedError<LSPError>()("LSPError", { message: Schema.String }) {}
