// Tells from a file's name how it can be shown.

import { extensionOf, type FileType, fileTypeOf } from "#common/file-name/file-type.ts"

const kindByReader = { pdf: "pdf", word: "word", slides: "presentation", sheets: "spreadsheet" } as const

export type ArtifactKind = NonNullable<FileType["preview"]> | (typeof kindByReader)[keyof typeof kindByReader] | "code"

/** Returns undefined for files that only other programs can show. */
export function artifactKind(path: string): ArtifactKind | undefined {
  const { preview, reader, language } = fileTypeOf(path) ?? {}
  if (preview) return preview
  if (reader) return kindByReader[reader]
  return language ? "code" : undefined
}

export const artifactMime = (path: string, fallback?: string) =>
  fileTypeOf(path)?.mime ?? (fallback || `image/${extensionOf(path)}`)
