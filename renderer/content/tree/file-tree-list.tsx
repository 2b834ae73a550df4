import { createMemo } from "solid-js"
import { type ChangeKind, normalizePath } from "#renderer/content/review/panel/review-files.ts"
import { FileTreeRowView } from "#renderer/content/tree/file-tree-row.tsx"
import { VirtualList } from "#renderer/content/tree/virtual-list.tsx"
import { FileIcon } from "#renderer/kit/icon/file-icon.tsx"
import { getDirectory, getFilename } from "#renderer/kit/path.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

interface FileListProps {
  files: readonly string[]
  kinds?: ReadonlyMap<string, ChangeKind> | undefined
  active?: string | undefined
  /** Scrolled into view when it changes. */
  highlighted?: string | undefined
  id?: string
  optionID?: (path: string) => string
  onFileClick: (path: string) => void
  onFileDoubleClick?: (path: string) => void
}

/** Lists the files that match a filter, whose field handles the keys. Fills its parent and scrolls by itself. */
export function SessionFileList(props: FileListProps) {
  const { t } = useLanguage()
  const highlighted = createMemo(() => props.highlighted)
  const target = createMemo(() => {
    const key = highlighted()
    return key === undefined ? undefined : { key }
  })
  return (
    <VirtualList
      id={props.id}
      role="listbox"
      aria-label={t("ui.fileTree.label")}
      items={props.files}
      keyOf={(path) => path}
      target={target()}
    >
      {(path) => (
        <FileTreeRowView
          id={props.optionID?.(path())}
          path={path()}
          name={getFilename(path())}
          note={getDirectory(path()).slice(0, -1)}
          kind={props.kinds?.get(normalizePath(path()))}
          selected={path() === props.active}
          highlighted={path() === highlighted()}
          onClick={() => props.onFileClick(path())}
          onDoubleClick={() => props.onFileDoubleClick?.(path())}
        >
          <FileIcon node={{ path: path(), type: "file" }} />
        </FileTreeRowView>
      )}
    </VirtualList>
  )
}
