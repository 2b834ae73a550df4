// Where a loaded file goes, and how it gets there whole.

import { randomUUID } from "node:crypto"
import { copyFile, lstat, mkdir, open, rm, stat } from "node:fs/promises"
import { join } from "node:path"
import { move } from "#common/held.ts"
import { WORKSPACE_DOWNLOAD_FOLDER } from "#common/product.ts"
import { splitName } from "#desktop/browser/downloads/name.ts"
import { errorCode } from "#desktop/cloud/private-file.ts"

export interface DownloadFolders {
  /** Where a file lies until it is whole and inspected. */
  scratch: string
  /** For a conversation without a project. */
  home: string
}

export async function downloadDirectory(project: string | undefined, { home }: DownloadFolders) {
  const own = await workspaceDownloadDirectory(project)
  if (!own) await mkdir(home, { recursive: true })
  return own ?? home
}

/** A link in its place could lead out of the project, so it doesn't count. */
export async function workspaceDownloadDirectory(project: string | undefined) {
  if (!project) return undefined
  const folder = join(project, WORKSPACE_DOWNLOAD_FOLDER)
  try {
    if (!(await stat(project)).isDirectory()) return undefined
    await mkdir(folder).catch((error: unknown) => {
      if (errorCode(error) !== "EEXIST") throw error
    })
    return (await lstat(folder)).isDirectory() ? folder : undefined
  } catch {
    return undefined
  }
}

/** Nothing that is there is replaced: the name gets a number. Answers the path. */
export async function moveInto(folder: string, name: string, file: string) {
  // The folder may lie on another disk, and a copy takes its time.
  const beside = join(folder, `.${randomUUID()}.part`)
  try {
    await move(file, beside).catch((error: unknown) => {
      if (errorCode(error) !== "EXDEV") throw error
      return copyFile(file, beside)
    })
    const path = await reserve(folder, name)
    await move(beside, path).catch((error: unknown) => rm(path).then(() => Promise.reject(error)))
    return path
  } finally {
    await rm(beside, { force: true })
  }
}

/** Creating the file is what makes the name ours: two downloads that only looked would both find it free. */
async function reserve(folder: string, name: string) {
  const { stem, extension } = splitName(name)
  for (let number = 0; ; number++) {
    const path = join(folder, number === 0 ? name : `${stem} (${number})${extension}`)
    try {
      await (await open(path, "wx")).close()
      return path
    } catch (error) {
      if (errorCode(error) !== "EEXIST") throw error
    }
  }
}
