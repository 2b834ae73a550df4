import { createMemo, For, type ParentProps, Show } from "solid-js"
import type { ListedFile } from "#common/records/file.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { ToolButton } from "#renderer/kit/control/tool-button.tsx"
import { formatSize } from "#renderer/kit/file-size.ts"
import { FileIcon } from "#renderer/kit/icon/file-icon.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import type { IconName } from "#renderer/kit/icon/icons.ts"
import { flag } from "#renderer/kit/part.ts"
import { getDirectory } from "#renderer/kit/path.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import {
  type SessionDocument,
  sessionDocumentKind,
  sessionDocumentTitle
} from "#renderer/session/documents/document.ts"
import { SessionDocumentIcon } from "#renderer/session/documents/icon.tsx"
import { isDownload } from "#renderer/workbench/files/activity/generated.ts"
import type { FilesController } from "#renderer/workbench/files/files-controller.ts"
import type { TreeNode } from "#renderer/workbench/files/list/arrange.ts"
import { formatTime } from "#renderer/workbench/files/list/format.ts"
import { FileThumbnail } from "#renderer/workbench/files/list/thumbnail.tsx"

interface FileProps {
  panel: FilesController
  file: ListedFile
}

export function GeneratedRow(props: FileProps) {
  const extension = () => /(?<=.\.)[^.]+$/.exec(props.file.name)?.[0].toUpperCase()
  return (
    <FileRow panel={props.panel} file={props.file} tall>
      <FileThumbnail panel={props.panel} file={props.file} />
      <span data-slot="files-name">
        <span>{props.file.name}</span>
        <small>{[getDirectory(props.file.path).slice(0, -1), extension()].filter(Boolean).join(" / ")}</small>
      </span>
    </FileRow>
  )
}

export function TreeNodes(props: { panel: FilesController; nodes: TreeNode[]; depth: number }) {
  const { t } = useLanguage()
  // Each listing creates new folder nodes, so rows are keyed by path.
  const folders = createMemo(
    () => new Map(props.nodes.flatMap((node) => (node.type === "folder" ? [[node.path, node] as const] : [])))
  )
  const files = createMemo(() => props.nodes.flatMap((node) => (node.type === "file" ? [node.file] : [])))
  return (
    <>
      <For each={[...folders().keys()]}>
        {(path) => {
          const count = () => folders().get(path)?.count ?? 0
          return (
            <FolderRow
              icon="folder"
              name={folders().get(path)?.name ?? ""}
              badge={props.depth === 0 && isDownload(path) ? t("quorvel.files.download") : undefined}
              count={count()}
              depth={props.depth}
              open={props.panel.isExpanded(path, count())}
              onToggle={() => props.panel.toggle(path, count())}
            >
              <TreeNodes panel={props.panel} nodes={folders().get(path)?.children ?? []} depth={props.depth + 1} />
            </FolderRow>
          )
        }}
      </For>
      <For each={files()}>
        {(file) => (
          <FileRow panel={props.panel} file={file} depth={props.depth}>
            <FileIcon node={{ path: file.name, type: "file" }} />
            <span data-slot="files-name">
              <span>{file.name}</span>
              <Show when={props.panel.generated().has(file.path)}>
                <Spark label={t("quorvel.files.generatedMark")} />
              </Show>
            </span>
          </FileRow>
        )}
      </For>
    </>
  )
}

interface FolderProps extends ParentProps {
  icon: IconName
  name: string
  badge?: string | undefined
  count: number
  depth: number
  open: boolean
  onToggle: () => void
}

export function FolderRow(props: FolderProps) {
  const { plural } = useLanguage()
  return (
    <>
      <div data-slot="files-row" style={{ "--depth": props.depth }}>
        <button type="button" data-slot="files-open" aria-expanded={props.open} onClick={() => props.onToggle()}>
          <Icon name="chevron-right" size="small" />
          <Icon name={props.icon} />
          <span data-slot="files-name">
            <span>{props.name}</span>
            <Show when={props.badge}>
              <span data-slot="files-badge">{props.badge}</span>
            </Show>
            <small>{plural("quorvel.files.items", props.count)}</small>
          </span>
        </button>
      </div>
      <Show when={props.open}>{props.children}</Show>
    </>
  )
}

export function DocumentRow(props: { panel: FilesController; item: SessionDocument; tall?: boolean }) {
  const { t } = useLanguage()
  const title = () => sessionDocumentTitle(t, props.item)
  const open = () => props.panel.openDocument(props.item)
  return (
    <div data-slot="files-row" data-tall={flag(props.tall)} style={{ "--depth": 1 }}>
      <button type="button" data-slot="files-open" tabIndex={-1} title={title()} onClick={open}>
        <span data-slot={props.tall ? "files-thumbnail" : undefined}>
          <SessionDocumentIcon item={props.item} />
        </span>
        <span data-slot="files-name">
          <span>{title()}</span>
          <Show when={props.tall}>
            <small>{sessionDocumentKind(t, props.item)}</small>
          </Show>
          <Show when={!props.tall && props.item.generated}>
            <Spark label={t("quorvel.files.generatedMark")} />
          </Show>
        </span>
      </button>
      <Button
        size="compact"
        variant="ghost-accent"
        aria-label={`${t("quorvel.files.continue")} ${title()}`}
        onClick={open}
      >
        {t("quorvel.files.continue")}
      </Button>
    </div>
  )
}

/** Marks files that the conversation has created. */
export const Spark = (props: { label?: string }) => (
  <span data-slot="files-spark" role={props.label ? "img" : undefined} aria-label={props.label} title={props.label}>
    <Icon name="synthetic" size="small" />
  </span>
)

function FileRow(props: ParentProps<FileProps & { depth?: number; tall?: boolean }>) {
  const { t, locale } = useLanguage()
  return (
    <div data-slot="files-row" data-tall={flag(props.tall)} style={{ "--depth": props.depth }}>
      <button
        type="button"
        data-slot="files-open"
        data-path={props.file.path}
        title={props.file.path}
        onClick={() => props.panel.select(props.file.path)}
      >
        {props.children}
        <span data-slot="files-size">{formatSize(props.file.size)}</span>
        <span data-slot="files-time">{formatTime(props.file.modified, locale())}</span>
      </button>
      <span data-slot="files-actions">
        <ToolButton
          icon="download"
          label={t("quorvel.files.save")}
          disabled={props.panel.state.saving}
          onClick={() => props.panel.save(props.file.path)}
        />
        <Show when={props.panel.canReveal()}>
          <ToolButton
            icon="reveal"
            label={t("quorvel.files.reveal")}
            onClick={() => props.panel.reveal(props.file.path)}
          />
        </Show>
      </span>
    </div>
  )
}
