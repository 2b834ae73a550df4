// Gives a file its old content back. `git checkout` isn't used, because it deletes a file before it knows whether it can
// write the new one.

import { mkdir, open, readdir, rmdir, symlink } from "node:fs/promises"
import { dirname, join } from "node:path"
import { move, remove } from "#common/node/file-in-use.ts"
import type { Change } from "#server/project/git/diff.ts"
import { parentFoldersOf, pathOf, tryLstat } from "#server/project/git/name.ts"
import { hasContent } from "#server/project/git/objects.ts"
import { usualMode, withExecution } from "#server/project/snapshot/capture/modes.ts"
import { copyWithFinderTags } from "#server/runtime/file/finder-tags.ts"
import { moveWithoutReplacing } from "#server/runtime/file/free-name.ts"
import { decodeName, toPath } from "#server/runtime/file/name-bytes.ts"
import { temporaryName } from "#server/runtime/file/temporary-name.ts"

interface OldFile {
  readonly content: Buffer
  /** By default, that of the present file. */
  readonly mode: number | undefined
  /** When it was last changed, if that is known. */
  readonly changed: Date | undefined
}

/**
 * Writes the old content to a temporary file first, so that a crash leaves either the old or the new state. `replace` puts
 * that in the place of the old file.
 */
export async function putBack(
  worktree: string,
  { path, status, after }: Change,
  { content, mode, changed }: OldFile,
  replace: (next: string) => Promise<void>
) {
  if (!(await isReachable(worktree, path))) return "blocked"
  const old = await tryLstat(worktree, path)
  if (old === undefined) await mkdir(pathOf(worktree, dirname(path)), { recursive: true })
  else if (status === "added" && (await hasContent(join(worktree, path), after.id))) return undefined
  // The existing file is in no snapshot, so it must not be overwritten.
  else if (status === "added" && !(old.isDirectory() && (await removeEmptyTree(worktree, path)))) return "blocked"

  const file = join(worktree, path)
  const next = join(dirname(file), temporaryName())
  const replaced = old?.isFile() ? old : undefined
  const place = () => {
    if (replaced !== undefined) return replace(next)
    return old?.isSymbolicLink() ? move(toPath(next), toPath(file)) : moveWithoutReplacing(next, file)
  }
  const newMode = withExecution((mode ?? replaced?.mode ?? usualMode) & 0o7777, after.mode === "100755")
  try {
    if (after.mode === "120000") await symlink(content, toPath(next))
    else {
      if (replaced !== undefined) await copyWithFinderTags(file, next)
      await writeNew(toPath(next), content, newMode, changed)
    }
    await place()
  } catch (error) {
    await remove(toPath(next))
    throw error
  }
  return undefined
}

async function writeNew(path: string | Buffer, content: Buffer, mode: number, changed: Date | undefined) {
  await using file = await open(path, "w", mode)
  await file.writeFile(content)
  // USB sticks have no permissions, and some network drives set their own dates.
  await file.chmod(mode).catch(() => {})
  if (changed !== undefined) await file.utimes(changed, changed).catch(() => {})
  await file.datasync().catch((error: NodeJS.ErrnoException) => {
    if (!["EINVAL", "ENOSYS", "ENOTSUP"].includes(error.code ?? "")) throw error
  })
}

/** Returns whether all parent folders are real folders. A link could lead out of the working tree. */
export async function isReachable(worktree: string, name: string) {
  for (const folder of parentFoldersOf(name))
    if ((await tryLstat(worktree, folder))?.isDirectory() === false) return false
  return true
}

async function removeEmptyTree(worktree: string, folder: string): Promise<boolean> {
  for (const entry of await readdir(pathOf(worktree, folder), { withFileTypes: true, encoding: "buffer" })) {
    if (!entry.isDirectory() || !(await removeEmptyTree(worktree, `${folder}/${decodeName(entry.name)}`))) return false
  }
  await rmdir(pathOf(worktree, folder))
  return true
}
