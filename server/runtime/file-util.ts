// Files as the server's services use them.

import { Context, Effect, PlatformError } from "effect"
import { LayerNode } from "#server/runtime/layer-node.ts"

type FileEffect<A> = Effect.Effect<A, PlatformError.PlatformError>

export interface FileStat {
  readonly type: "File" | "Directory" | "SymbolicLink" | "Other"
  readonly size: number
  readonly modifiedMs: number
  readonly mode: number
}

export class FSUtil extends Context.Service<
  FSUtil,
  {
    readonly stat: (path: string) => FileEffect<FileStat>
    readonly isDir: (path: string) => Effect.Effect<boolean>
    readonly existsSafe: (path: string) => Effect.Effect<boolean>
    readonly realPath: (path: string) => FileEffect<string>
    readonly readFile: (path: string) => FileEffect<Uint8Array>
    readonly readFileString: (path: string) => FileEffect<string>
    /** Nothing when the file does not exist. */
    readonly readFileStringSafe: (path: string) => FileEffect<string | undefined>
    readonly readDirectoryEntries: (
      path: string
    ) => FileEffect<ReadonlyArray<{ readonly name: string; readonly type: "file" | "directory" | "symlink" | "other" }>>
    /**
     * Writes a whole file and creates missing folders. The new text is written beside the old one and moved into place,
     * so that a crash leaves either of them; links are followed, and an existing file keeps its mode.
     */
    readonly writeWithDirs: (
      path: string,
      content: string | Uint8Array,
      options?: { readonly mode?: number }
    ) => FileEffect<void>
    readonly ensureDir: (path: string) => FileEffect<void>
    /** A missing file is no failure. */
    readonly remove: (path: string) => FileEffect<void>
    /** Files that match, as absolute paths. */
    readonly glob: (
      pattern: string,
      options: { readonly cwd: string; readonly dot?: boolean; readonly symlink?: boolean }
    ) => FileEffect<ReadonlyArray<string>>
    /** Every existing entry of one of the names, from `start` up to and including `stop`, innermost first. */
    readonly up: (input: {
      readonly targets: ReadonlyArray<string>
      readonly start: string
      readonly stop?: string
    }) => Effect.Effect<ReadonlyArray<string>>
  }
>()("@kestrune/FSUtil") {
  static readonly node = LayerNode.unbound(FSUtil)
}
