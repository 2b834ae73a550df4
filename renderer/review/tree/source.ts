// Provides the rows of a tree, from a list of paths or from the directory itself.

import { type Accessor, createMemo, createSignal, untrack } from "solid-js"
import { normalizePath } from "#renderer/review/panel/review-files.ts"
import {
  buildFileTreeModel,
  type FileTreeRow,
  flattenFileTree,
  flattenLiveFileTree,
  foldersAbove
} from "#renderer/review/tree/model.ts"
import { useFile } from "#renderer/state/file/file.ts"

interface TreeSource {
  rows: Accessor<readonly FileTreeRow[]>
  expanded: (folder: string) => boolean
  toggle: (folder: string) => void
  /** Opens the folders above a file. */
  reveal: (path: string) => Promise<void> | void
}

/** Every folder is open until the user closes it. */
export function createPathSource(paths: Accessor<readonly string[]>): TreeSource {
  const [closed, setClosed] = createSignal<ReadonlySet<string>>(new Set())
  const model = createMemo(() => buildFileTreeModel(paths()))
  const expanded = (folder: string) => !closed().has(folder)
  const rows = createMemo(() => flattenFileTree(model(), expanded))
  return {
    rows,
    expanded,
    toggle(folder) {
      const next = new Set(untrack(closed))
      if (!next.delete(folder)) next.add(folder)
      setClosed(next)
    },
    reveal(path) {
      const next = new Set(untrack(closed))
      if (foldersAbove(path).filter((folder) => next.delete(folder)).length > 0) setClosed(next)
    }
  }
}

/** Lists a folder when it is opened. The caller must list the top level. */
export function createLiveSource(): TreeSource {
  const { tree } = useFile()
  const expanded = (folder: string) => tree.state(folder)?.expanded ?? false
  const rows = createMemo(() => flattenLiveFileTree(tree.children, expanded))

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

  return { rows, expanded, toggle: tree.toggle, reveal }
}
