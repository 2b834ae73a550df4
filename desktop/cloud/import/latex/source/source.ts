// A local LaTeX source, and the files of it that would be uploaded.

export interface SourceRequest {
  kind: "main" | "folder" | "zip"
  source: string
  /** The largest number of files. */
  limit: number
  /** The largest total size of the files. */
  totalBytes: number
  /** Whether to drop a single top folder that holds everything. This is done for new projects. */
  dropsTopFolder: boolean
  excludePrivate: boolean
}

export interface SourceFile {
  /** The path in the project. */
  path: string
  absolute: string
  size: number
}

export interface UnmetReference {
  /** The file that contains the reference. */
  file: string
  command: string
  target: string
  /** The file that is meant, if its folder is written in other letter case. TeX doesn't find it on Linux. */
  inOtherCase?: string
}

export interface UnmetReferences {
  missing_files?: UnmetReference[]
  outside_references?: UnmetReference[]
}

export interface SkippedFile {
  path: string
  reason: string
}

export interface PreparedSource {
  files: SourceFile[]
  /** The .bbl files that are needed. They are uploaded after the project is created. */
  bblFiles: { path: string; bytes: Uint8Array<ArrayBuffer> }[]
  /** The main file, if the user has chosen one. */
  main?: string
  /** The path of the chosen archive. It is uploaded unchanged instead of `files`. */
  zip?: string
  missing: UnmetReference[]
  outside: UnmetReference[]
  skipped: SkippedFile[]
  /** A warning about the folder layout. */
  layout?: string
}
