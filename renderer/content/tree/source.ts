// Provides the rows of a tree, from a list of paths or from the directory itself.

import { type Accessor, createMemo, createSignal, untrack } from "solid-js"
import { normalizePath } from "#renderer/content/review/panel/review-files.ts"
import {
  buildFileTreeModel,
  type FileTreeRow,
  flattenFileTree,
  flattenLiveFileTree,
  foldersAbove
} from "#renderer/content/tree/model.ts"
import { useFile } from "#renderer/state/file/file.ts"

interface TreeSource {
  rows: Accessor<readonly FileTreeRow[]>
  isExpanded: (folder: string) => boolean
  toggle: (folder: string) => void
  /** Opens the folders above a file. */
  reveal: (path: string) => Promise<void> | void
}

/** Every folder is open until the user closes it. */
export function createPathSource(paths: Accessor<readonly string[]>): TreeSource {
  const [closedFolders, setClosedFolders] = createSignal<ReadonlySet<string>>(new Set())
  const model = createMemo(() => buildFileTreeModel(paths()))
  const isExpanded = (folder: string) => !closedFolders().has(folder)
  const rows = createMemo(() => flattenFileTree(model(), isExpanded))
  return {
    rows,
    isExpanded,
    toggle(folder) {
      const next = new Set(untrack(closedFolders))
      if (!next.delete(folder)) next.add(folder)
      setClosedFolders(next)
    },
    reveal(path) {
      const next = new Set(untrack(closedFolders))
      if (foldersAbove(path).filter((folder) => next.delete(folder)).length > 0) setClosedFolders(next)
    }
  }
}

/** Lists a folder when it is opened. The caller must list the top level. */
export function createLiveSource(): TreeSource {
  const { tree } = useFile()
  const isExpanded = (folder: string) => tree.state(folder)?.expanded ?? false
  const rows = createMemo(() => flattenLiveFileTree(tree.children, isExpanded))

  async function reveal(path: string) {
    let parent = ""
    for (const folder of foldersAbove(path)) {
      await tree.list(parent)
      // The file may be deleted, or lie outside the project.
      const isFolder = (path: string) => normalizePath(path) === folder
      if (!tree.children(parent).some((node) => node.type === "directory" && isFolder(node.path))) return
      tree.expand(folder)
      parent = folder
    }
    await tree.list(parent)
  }

  return { rows, isExpanded, toggle: tree.toggle, reveal }
}
