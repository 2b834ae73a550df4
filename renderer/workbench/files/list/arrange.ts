// Groups a folder's files by type, and builds the tree of folders.

import type { ListedFile } from "#common/records/file.ts"
import { type ArtifactKind, artifactKind } from "#renderer/content/artifact/kind.ts"

export const FILE_GROUPS = ["documents", "figures", "data", "web", "code", "other"] as const
type FileGroup = (typeof FILE_GROUPS)[number]

interface FolderNode {
  type: "folder"
  name: string
  path: string
  children: TreeNode[]
  /** The number of files in this folder and all its subfolders. */
  count: number
  modified: number
}

export type TreeNode = FolderNode | { type: "file"; file: ListedFile }

export function fileGroup(name: string): FileGroup {
  if (/\.tex$/i.test(name)) return "documents"
  const kind = artifactKind(name)
  return kind ? groupOfKind[kind] : "other"
}

/** Folders first, then by date, newest first. */
export function fileTree(listing: readonly ListedFile[]) {
  const top: TreeNode[] = []
  const folders = new Map<string, FolderNode>()
  for (const file of listing) {
    let [siblings, path] = [top, ""]
    for (const name of file.path.split("/").slice(0, -1)) {
      path = path ? `${path}/${name}` : name
      const folder = folders.get(path) ?? { type: "folder", name, path, children: [], count: 0, modified: 0 }
      if (folder.count++ === 0) siblings.push(folder)
      folder.modified = Math.max(folder.modified, file.modified)
      folders.set(path, folder)
      siblings = folder.children
    }
    siblings.push({ type: "file", file })
  }
  for (const { children } of folders.values()) children.sort(compareNodes)
  return top.sort(compareNodes)
}

/** Reuses unchanged entries, and the whole list if nothing has changed, so that their rows are kept. */
export function reconcileFiles(previous: readonly ListedFile[] | undefined, next: readonly ListedFile[]) {
  const known = new Map(previous?.map((file) => [file.path, file]))
  const files = next.map((file) => {
    const old = known.get(file.path)
    return old?.size === file.size && old.modified === file.modified && old.name === file.name ? old : file
  })
  return previous?.length === files.length && files.every((file, index) => file === previous[index]) ? previous : files
}

const groupOfKind: Record<ArtifactKind, FileGroup> = {
  word: "documents",
  presentation: "documents",
  pdf: "documents",
  markdown: "documents",
  text: "documents",
  document: "documents",
  image: "figures",
  tiff: "figures",
  spreadsheet: "data",
  json: "data",
  html: "web",
  code: "code",
  audio: "other",
  video: "other",
  archive: "other"
}

const compareNodes = (a: TreeNode, b: TreeNode) =>
  Number(b.type === "folder") - Number(a.type === "folder") || modifiedOf(b) - modifiedOf(a)

const modifiedOf = (node: TreeNode) => (node.type === "folder" ? node : node.file).modified
