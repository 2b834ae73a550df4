// Converts selected or dropped files to upload entries, without reading their content.

import { latexUploadJunk } from "#common/latex/path.ts"
import type { UploadEntry } from "#renderer/latex/source/actions/transfers.ts"

/** The files of a selected folder keep their relative paths. */
export const latexUploadEntries = (files: Iterable<File>, folder: string): UploadEntry[] =>
  [...files].map((file) => ({ path: joinPath(folder, file.webkitRelativePath || file.name), file }))

export async function latexDroppedEntries(data: DataTransfer, folder: string) {
  // The browser clears a drop's data after the first await.
  const dropped = [...data.items].flatMap((item) => item.webkitGetAsEntry() ?? [])
  return dropped.length > 0 ? collectEntries(dropped, folder) : latexUploadEntries(data.files, folder)
}

/** Entries with invalid names are included, so that the upload reports them instead of skipping them silently. */
async function collectEntries(entries: readonly FileSystemEntry[], folder: string) {
  const found: UploadEntry[] = []
  for (const entry of entries) {
    const path = joinPath(folder, entry.name)
    if (latexUploadJunk(path)) continue
    if (isFile(entry)) found.push({ path, file: () => new Promise((resolve, reject) => entry.file(resolve, reject)) })
    else if (isFolder(entry)) found.push(...(await collectEntries(await childrenOf(entry), path)))
  }
  return found
}

/** `readEntries` returns at most 100 children at a time. */
async function childrenOf(folder: FileSystemDirectoryEntry) {
  const reader = folder.createReader()
  const children: FileSystemEntry[] = []
  while (true) {
    const batch = await new Promise<FileSystemEntry[]>((resolve, reject) => reader.readEntries(resolve, reject))
    if (batch.length === 0) return children
    children.push(...batch)
  }
}

const joinPath = (folder: string, name: string) => (folder ? `${folder}/${name}` : name)
const isFile = (entry: FileSystemEntry): entry is FileSystemFileEntry => entry.isFile
const isFolder = (entry: FileSystemEntry): entry is FileSystemDirectoryEntry => entry.isDirectory

export const carriesFiles = (event: DragEvent) => event.dataTransfer?.types.includes("Files") ?? false

/** "dragleave" also fires when the pointer moves to a child element. */
export const hasLeft = ({ currentTarget, relatedTarget }: DragEvent) =>
  !(currentTarget instanceof Node && relatedTarget instanceof Node && currentTarget.contains(relatedTarget))
