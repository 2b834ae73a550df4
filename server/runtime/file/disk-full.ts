// Recognises errors of files and of the database that are caused by a full disk.

import { dirname } from "node:path"
import { Path } from "#server/runtime/global.ts"

/** Returns a message for the user if the disk is full, and undefined for any other error. */
export function diskFullMessage(error: unknown): string | undefined {
  if (!(error instanceof Error)) return undefined
  const { code, errcode, path } = error as NodeJS.ErrnoException & { readonly errcode?: number }
  if (errcode === sqliteFull) return message(Path.data)
  if (code === "ENOSPC" || code === "EDQUOT") return message(path === undefined ? undefined : dirname(path))
  return diskFullMessage(error.cause)
}

const sqliteFull = 13

const message = (folder: string | undefined) =>
  `The disk${folder === undefined ? "" : ` that holds ${folder}`} is full. Make room there and try again.`
