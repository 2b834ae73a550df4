// The formats whose text can be read, by the names of the files. Pages import this, so it must not need Node.

import { extensionsWhere, type FileType, fileTypeOf } from "#common/file-name/file-type.ts"

export type DocumentFormat = NonNullable<FileType["reader"]>

/** Returns undefined for all other files, such as plain text. */
export function documentType(name: string) {
  const { reader: format, mime = "" } = fileTypeOf(name) ?? {}
  return format && { format, mime }
}

export const documentExtensions = extensionsWhere(({ reader }) => reader !== undefined)
