// Updates an AppImage, which is a single file. The new file is first copied beside it, on the same disk, and then
// replaces it atomically.

import { lstat, mkdir, open, realpath, rename, rm, rmdir, stat } from "node:fs/promises"
import { basename, dirname, isAbsolute, join } from "node:path"
import { copyProgram } from "#desktop/shell/files/copy-program.ts"

/** Copies the downloaded file beside the installed one. Returns a function that replaces the installed file. */
export async function stageAppImageUpdate(executable: string, downloaded: string) {
  if (!isAbsolute(executable)) throw new Error("Invalid installed AppImage path")
  const installed = await realpath(executable)
  const before = await stat(installed, { bigint: true })
  if (!before.isFile()) throw new Error("Invalid installed AppImage")
  if (!(await isElfFile(downloaded))) throw new Error("AppImage update file is missing")

  const folder = join(dirname(installed), `.${basename(installed)}.update`)
  const copyingPath = join(folder, "copying.AppImage")
  const pendingPath = join(folder, "pending.AppImage")
  const cleanUp = async () => {
    await Promise.allSettled([copyingPath, pendingPath].map((file) => rm(file, { force: true })))
    await rmdir(folder).catch(() => undefined)
  }

  await privateUpdateDirectory(folder)
  try {
    await rm(copyingPath, { force: true })
    await copyProgram(downloaded, copyingPath, Number(before.mode & 0o777n))
    await rename(copyingPath, pendingPath)
  } catch (error) {
    await cleanUp()
    throw error
  }

  return async () => {
    try {
      const isSame = await realpath(executable).then(
        (path) => path === installed && isUnchanged(path, before),
        returnFalse
      )
      if (!isSame) throw new Error("Installed AppImage changed while the update was staged")
      await rename(pendingPath, installed)
    } finally {
      await cleanUp()
    }
  }
}

/**
 * Checks that the file is a program, because a feed may list another file by mistake. If an archive replaced the app,
 * it could no longer start.
 */
async function isElfFile(path: string) {
  await using file = await open(path)
  const { buffer } = await file.read(Buffer.alloc(4), 0, 4, 0)
  return buffer.toString("latin1") === "\x7fELF"
}

/** Checks that no other user can write to the folder, because its files will be executed. */
async function privateUpdateDirectory(folder: string) {
  await mkdir(folder, { recursive: true, mode: 0o700 })
  const status = await lstat(folder)
  if (status.isDirectory() && status.uid === process.getuid?.() && (status.mode & 0o077) === 0) return
  throw new Error("Unsafe update staging directory")
}

type Status = { dev: bigint; ino: bigint; size: bigint; mtimeNs: bigint }

async function isUnchanged(path: string, before: Status) {
  const now = await stat(path, { bigint: true })
  return (["dev", "ino", "size", "mtimeNs"] as const).every((name) => now[name] === before[name])
}

const returnFalse = () => false
