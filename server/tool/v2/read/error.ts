// Why a file or folder is not shown to the model. The messages are what it reads.

import { Schema } from "effect"

/**
 * The path as the messages show it: the name passed to the reader, not the absolute path.
 */
const resource = Schema.String

export class BinaryFileError extends Schema.TaggedError<BinaryFileError>()("ReadTool.BinaryFileError", { resource }) {
  override get message() {
    return `Cannot read binary file: ${this.resource}`
  }
}

/**
 * The limit travels with the error, so the message can state it in bytes.
 */
export class MediaIngestLimitError extends Schema.TaggedError<MediaIngestLimitError>()(
  "ReadTool.MediaIngestLimitError",
  { resource, maximumBytes: Schema.Int }
) {
  override get message() {
    return `Media exceeds ${this.maximumBytes} byte ingestion limit: ${this.resource}`
  }
}

/**
 * For example, offset 6 in a text of five lines. Listing a folder past its end gives an empty page
 * instead.
 */
export class OffsetOutOfRangeError extends Schema.TaggedError<OffsetOutOfRangeError>()(
  "ReadTool.OffsetOutOfRangeError",
  { offset: Schema.Int }
) {
  override get message() {
    return `Offset ${this.offset} is out of range`
  }
}

/**
 * `expected` completes the sentence, as in "Path is not a file: list".
 */
export class PathKindError extends Schema.TaggedError<PathKindError>()("ReadTool.PathKindError", {
  resource,
  expected: Schema.Literals(["a file", "a file or directory"])
}) {
  override get message() {
    return `Path is not ${this.expected}: ${this.resource}`
  }
}

export type ReadRefusal = BinaryFileError | MediaIngestLimitError | OffsetOutOfRangeError | PathKindError
