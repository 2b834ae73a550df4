// Names and contents of files, found by ripgrep.

import { Context, Effect, Schema } from "effect"
import { LayerNode } from "#server/runtime/layer-node.ts"

export class SearchError extends Schema.TaggedError<SearchError>()("SearchError", { message: Schema.String }) {}

export interface FoundFile {
  readonly path: string
  readonly modifiedMs: number
}
export interface FoundLine extends FoundFile {
  readonly line: number
  readonly text: string
}
export interface Found<Item> {
  readonly items: ReadonlyArray<Item>
  /** There was more than `limit`. */
  readonly truncated: boolean
}

export class Search extends Context.Service<
  Search,
  {
    /** Files whose path matches, newest first; ignored files are left out. */
    readonly files: (input: {
      readonly cwd: string
      readonly pattern: string
      readonly limit: number
    }) => Effect.Effect<Found<FoundFile>, SearchError>
    /** Lines that match a regular expression, those of the newest file first. */
    readonly grep: (input: {
      readonly cwd: string
      readonly pattern: string
      readonly include?: string
      /** A single file instead of the whole folder. */
      readonly file?: string
      readonly limit: number
    }) => Effect.Effect<Found<FoundLine>, SearchError>
  }
>()("@kestrune/Search") {
  static readonly node = LayerNode.unbound(Search)
}
