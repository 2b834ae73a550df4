// A disk without room, as files and the database report it.

import { dirname } from "node:path"
import { Path } from "#server/runtime/global.ts"

/** What to tell the user when that is the reason of a failure; nothing for any other. */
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
