// Turns a tree of files into the flat list of rows that is drawn.

import { compareNames } from "#common/file-name/name-order.ts"
import type { FileNode } from "#common/records/file.ts"
import { normalizePath } from "#renderer/content/review/panel/review-files.ts"

export interface FileTreeNode extends FileNode {
  /** The path as its source wrote it. `path` has "/" between its segments and none at its end. */
  readonly originalPath: string
}

/** The entries of each folder by its path; the top level is "". */
type FileTreeModel = ReadonlyMap<string, readonly FileTreeNode[]>

export interface FileTreeRow {
  node: FileTreeNode
  level: number
}

type IsExpanded = (folder: string) => boolean

export function buildFileTreeModel(paths: readonly string[]): FileTreeModel {
  const children = new Map<string, FileTreeNode[]>()
  const knownPaths = new Set<string>()
  for (const original of paths) {
    const file = normalizePath(original)
    let parent = ""
    for (const path of file ? [...foldersAbove(file), file] : []) {
      if (!knownPaths.has(path)) {
        const siblings = children.get(parent) ?? []
        siblings.push(path === file ? nodeOfPath(path, "file", original) : nodeOfPath(path, "directory", path))
        children.set(parent, siblings)
        knownPaths.add(path)
      }
      parent = path
    }
  }
  for (const siblings of children.values()) siblings.sort(foldersFirst)
  return children
}

export const flattenFileTree = (model: FileTreeModel, isExpanded: IsExpanded) =>
  flatten((folder) => model.get(folder?.path ?? "") ?? [], isExpanded)

export const flattenLiveFileTree = (children: (folder: string) => readonly FileNode[], isExpanded: IsExpanded) =>
  flatten((folder) => liveNodes(children(folder?.originalPath ?? "")), isExpanded)

/** Returns the folders above a path, the outermost first. */
export const foldersAbove = (path: string) => [...path.matchAll(/\//g)].map(({ index }) => path.slice(0, index))

const nodeOfPath = (path: string, type: FileNode["type"], originalPath: string): FileTreeNode => ({
  name: path.slice(path.lastIndexOf("/") + 1),
  path,
  absolute: path,
  type,
  ignored: false,
  originalPath
})

const foldersFirst = (a: FileNode, b: FileNode) =>
  a.type === b.type ? compareNames(a.name, b.name) : a.type === "directory" ? -1 : 1

function flatten(childrenOf: (folder?: FileTreeNode) => readonly FileTreeNode[], isExpanded: IsExpanded) {
  const rows: FileTreeRow[] = []
  function walk(folder: FileTreeNode | undefined, level: number) {
    for (const node of childrenOf(folder)) {
      rows.push({ node, level })
      if (node.type === "directory" && isExpanded(node.path)) walk(node, level + 1)
    }
  }
  walk(undefined, 0)
  return rows
}

/** Cached, as opening one folder flattens all the others again. */
const convertedNodes = new WeakMap<readonly FileNode[], readonly FileTreeNode[]>()

function liveNodes(listing: readonly FileNode[]) {
  const nodes = convertedNodes.get(listing) ?? listing.map(toLiveNode)
  convertedNodes.set(listing, nodes)
  return nodes
}

const toLiveNode = ({ name, path, absolute, type, ignored }: FileNode): FileTreeNode => ({
  name,
  path: normalizePath(path),
  absolute,
  type,
  ignored,
  originalPath: path
})
