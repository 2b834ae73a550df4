/*
 * Shows the project's files as a tree, with a badge for pending edits and, if the project is
 * writable, action buttons on the rows. The flat rows are filtered first and then turned into
 * nested nodes, which the generic `Tree` draws. Its callbacks identify a row by its node, so the
 * path is looked up by id in the `byID` map that was built along with the nodes. Changes leave
 * through the commands and callbacks in the props; the only state kept here is the folder under a
 * drag.
 */
import { createMemo, createSignal, type JSX, Show } from "solid-js"
import { FileIcon } from "#renderer/kit/icon/file-icon.tsx"
import type { TreeNode } from "#renderer/kit/tree/tree-rows.ts"
import { Tree } from "#renderer/kit/tree/tree.tsx"
import {
  FileActions,
  type FileCommands,
  type FolderCommands,
  FolderMenu
} from "#renderer/latex/sidebar/tree/file-tree-actions.tsx"
import {
  fileID,
  type FileNode,
  type FileRow,
  folderChain,
  latexFileTree,
  matchingRows
} from "#renderer/latex/sidebar/tree/nodes.ts"
import { carriesFiles, hasLeft } from "#renderer/latex/sidebar/upload-entries.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./tree.css"

interface FileTreeProps {
  files: readonly FileRow[]
  mainFile: string | undefined
  selectedPath: string
  /** This folder is expanded together with its parents. */
  expandedDirectory: string
  query: string
  writable: boolean
  busy: boolean
  takesDrops: boolean
  /** The file whose row is replaced by `renameEditor`. */
  renamingPath: string | undefined
  renameEditor: () => JSX.Element
  /** The number of pending edits by the agent for each path. */
  pendingCounts: ReadonlyMap<string, number>
  commands: FileCommands & FolderCommands
  onSelect: (path: string) => void
  onDropFiles: (event: DragEvent, folder: string) => void
}

export function LatexFileTree(props: FileTreeProps) {
  const { t, plural } = useLanguage()
  // The filter runs before the tree is built, so only folders on the way to a match remain.
  // Filtering `ch/1/Intro.tex` and `ch/a.png` by "intro" leaves `ch`, `1` and `Intro.tex`. The
  // memo shares one result among the many lookups by id.
  const tree = createMemo(() =>
    latexFileTree(matchingRows(props.files, props.query), props.mainFile, t("quorvel.latex.mainFile"))
  )
  // While a filter is set, every remaining folder is expanded, as a match could otherwise be
  // hidden in a closed one. Without a filter, `a/b` gives the ids of `a` and `a/b`, and "" gives
  // none.
  const expandedIDs = () =>
    props.query.trim()
      ? [...tree().byID.values()].filter((node) => node.children).map((node) => node.id)
      : folderChain(props.expandedDirectory)
  // The fallback covers a node that is not in the current map, for example after the files have
  // changed.
  const pathOf = (node: TreeNode) => tree().byID.get(node.id)?.path ?? ""

  const [dropID, setDropID] = createSignal<string>()
  // Only folders have `children`. An empty folder has an empty array, which still counts as true,
  // so it takes drops as well.
  const takesDrops = (node: TreeNode) => node.children && props.takesDrops

  function dragOver(event: DragEvent, node: TreeNode) {
    // Returning before the event is stopped lets it bubble to the sidebar, which then shows
    // whether the root folder would take the drop.
    if (!takesDrops(node) || !carriesFiles(event)) return
    event.preventDefault()
    event.stopPropagation()
    setDropID(node.id)
  }

  function drop(event: DragEvent, node: TreeNode) {
    // Cleared before the check, because no leave event follows a drop and the highlight would
    // otherwise remain.
    setDropID(undefined)
    // A drop on a file's row is not handled here. It bubbles to the sidebar, which uses the root
    // folder.
    if (takesDrops(node)) props.onDropFiles(event, pathOf(node))
  }

  // `row` is not destructured, since that would read the node once and lose later updates. The
  // fallback is the case of a file, which has no `children`.
  const Actions = (row: { node: FileNode }) => (
    <div data-slot="row-actions">
      <Show
        when={row.node.children}
        fallback={
          <FileActions
            path={row.node.path}
            isMain={row.node.path === props.mainFile}
            disabled={props.busy}
            commands={props.commands}
          />
        }
      >
        <FolderMenu
          folder={row.node.path}
          icon="more"
          label={t("quorvel.latex.fileActions")}
          disabled={props.busy}
          commands={props.commands}
        />
      </Show>
    </div>
  )

  // Files and folders have different id prefixes, so the selection and the rename editor, which
  // both use `fileID`, can only ever match a file's row.
  return (
    <div data-component="latex-file-tree">
      <Tree
        aria-label={t("quorvel.latex.projectFiles")}
        nodes={tree().roots}
        selectedId={fileID(props.selectedPath)}
        expandedIds={expandedIDs()}
        editingId={props.renamingPath && fileID(props.renamingPath)}
        editor={props.renameEditor}
        dropId={dropID()}
        onSelect={(node) => props.onSelect(pathOf(node))}
        onNodeDragOver={dragOver}
        onNodeDragLeave={(event) => hasLeft(event) && setDropID(undefined)}
        onNodeDrop={drop}
        label={(node, { expanded }) => (
          <>
            <FileIcon node={{ path: node.label, type: node.children ? "directory" : "file" }} expanded={expanded} />
            <span data-slot="file-name" title={pathOf(node)}>
              {node.label}
            </span>
            <Show when={props.pendingCounts.get(pathOf(node))}>
              {(count) => (
                <span data-slot="pending-count" role="img" aria-label={plural("quorvel.review.count", count())}>
                  {count()}
                </span>
              )}
            </Show>
          </>
        )}
        actions={({ id }) => (
          <Show when={props.writable && tree().byID.get(id)}>{(node) => <Actions node={node()} />}</Show>
        )}
      />
      <Show when={props.query.trim() && tree().roots.length === 0}>
        <p data-slot="sidebar-note">{t("quorvel.latex.noMatchingFiles")}</p>
      </Show>
    </div>
  )
}
