// Keeps what macOS stores beside the text of a file, such as the user's tags and comments in the Finder.

import { execFile } from "node:child_process"
import { access, chmod, constants, rm } from "node:fs/promises"
import { promisify } from "node:util"
import { contains } from "#server/runtime/file/path.ts"
import { Path } from "#server/runtime/global.ts"

/** Copying a large file to a slow disk may take minutes. */
const maxCopyMs = 2000

/**
 * Copies the whole file, since Node can't copy only these. The new text is then written to the copy, which takes the place
 * of the file. Without the tags, it would still be written, so failures are ignored.
 */
export async function copyWithFinderTags(file: string, copy: string) {
  const isOwnData = contains(Path.data, file)
  if (process.platform !== "darwin" || isOwnData) return
  try {
    // The copy of a locked file would be locked too, and could not even be deleted.
    await access(file, constants.W_OK)
    await promisify(execFile)("/bin/cp", ["-p", file, copy], { timeout: maxCopyMs, killSignal: "SIGKILL" })
    await chmod(copy, 0o600)
  } catch {
    await rm(copy, { force: true }).catch(() => {})
  }
}
