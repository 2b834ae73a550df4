// Converts a project's flat file list to a tree.

import { compareNames } from "#common/file-name/name-order.ts"
import { parentPaths } from "#common/latex/path.ts"
import type { LatexFile } from "#common/latex/records.ts"
import type { TreeNode } from "#renderer/kit/tree/tree-rows.ts"

export type FileRow = Pick<LatexFile, "path" | "directory">

export interface FileNode extends TreeNode {
  path: string
  /** Defined for folders only, even if they are empty. */
  children?: FileNode[]
}

export const fileID = (path: string) => `file:${path}`
const folderID = (path: string) => `dir:${path}`

/** Adds folders that have no row of their own but appear in a file's path. */
export function latexFileTree(rows: readonly FileRow[], mainFile: string | undefined, mainLabel: string) {
  const roots: FileNode[] = []
  const byID = new Map<string, FileNode>()

  function add(level: FileNode[], node: FileNode) {
    const known = byID.get(node.id)
    if (known) return known
    byID.set(node.id, node)
    level.push(node)
    return node
  }

  for (const { path, directory } of rows) {
    const names = path.split(/[/\\]/).filter(Boolean)
    const fileName = directory ? undefined : names.pop()
    let level = roots
    for (const [depth, label] of names.entries()) {
      const folder = names.slice(0, depth + 1).join("/")
      level = add(level, { id: folderID(folder), path: folder, label, children: [] }).children ?? level
    }
    if (fileName) add(level, { id: fileID(path), path, label: fileName, meta: path === mainFile && mainLabel })
  }

  roots.sort(compareNodes)
  for (const node of byID.values()) node.children?.sort(compareNodes)
  return { roots, byID }
}

export function matchingRows(rows: readonly FileRow[], query: string) {
  const wanted = query.trim().toLocaleLowerCase()
  return wanted ? rows.filter(({ path }) => path.toLocaleLowerCase().includes(wanted)) : rows
}

/** Returns the ids of the folder and its parents, which must be expanded to show its content. */
export const folderChain = (path: string) => (path ? [...parentPaths(path), path].map(folderID) : [])

const compareNodes = (one: FileNode, other: FileNode) =>
  Number(!one.children) - Number(!other.children) || compareNames(one.label, other.label)
