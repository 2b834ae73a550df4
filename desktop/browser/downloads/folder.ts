// Chooses the folder of a download, and moves the file there atomically.

import { randomUUID } from "node:crypto"
import { copyFile, lstat, mkdir, open, stat } from "node:fs/promises"
import { join } from "node:path"
import { move, remove } from "#common/node/file-in-use.ts"
import { WORKSPACE_DOWNLOAD_FOLDER } from "#common/product.ts"
import { splitName } from "#desktop/browser/downloads/name.ts"
import { errorCode } from "#desktop/cloud/private-file.ts"

export interface DownloadFolders {
  /** For files that are incomplete or not checked yet. */
  scratch: string
  /** For conversations without a project. */
  home: string
}

export async function downloadDirectory(project: string | undefined, { home }: DownloadFolders) {
  const projectFolder = await workspaceDownloadDirectory(project)
  if (!projectFolder) await mkdir(home, { recursive: true })
  return projectFolder ?? home
}

/** Returns the project's download folder. Ignores a symbolic link, which could point out of the project. */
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

/** Moves a file into the folder, and returns its path. Adds a number to the name if it is taken. */
export async function moveInto(folder: string, name: string, file: string) {
  // The folder may be on another disk. Copying is slow, so the file gets its final name only afterwards.
  const partialFile = join(folder, `.${randomUUID()}.part`)
  try {
    await move(file, partialFile).catch((error: unknown) => {
      if (errorCode(error) !== "EXDEV") throw error
      return copyFile(file, partialFile)
    })
    const path = await reserveName(folder, name)
    await move(partialFile, path).catch((error: unknown) => remove(path).then(() => Promise.reject(error)))
    return path
  } finally {
    await remove(partialFile)
  }
}

/** Reserves a free name by creating an empty file. Only checking would be a race between two downloads. */
async function reserveName(folder: string, name: string) {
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
