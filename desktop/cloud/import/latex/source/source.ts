// A local LaTeX source, and what would be sent of it.

export interface SourceRequest {
  kind: "main" | "folder" | "zip"
  source: string
  /** Of files. */
  limit: number
  /** For a new project, which drops a folder that holds everything. */
  wrapped: boolean
  excludePrivate: boolean
}

export interface SourceFile {
  /** In the project. */
  path: string
  absolute: string
  size: number
}

export interface UnmetReference {
  /** The source that holds the reference. */
  file: string
  command: string
  target: string
}

export interface SkippedFile {
  path: string
  reason: string
}

export interface PreparedSource {
  files: SourceFile[]
  /** The .bbl files that are needed. They are uploaded once the project exists. */
  afterward: { path: string; bytes: Uint8Array<ArrayBuffer> }[]
  /** When the user has chosen it. */
  main?: string
  /** A chosen archive, which is sent unchanged in place of `files`. */
  zip?: Uint8Array<ArrayBuffer>
  missing: UnmetReference[]
  outside: UnmetReference[]
  skipped: SkippedFile[]
  /** A warning. */
  layout?: string
}
