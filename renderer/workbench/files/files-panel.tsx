import { createMemo, createSignal, Match, onMount, Show, Switch } from "solid-js"
import { MAX_SHOWN_BYTES } from "#common/limits.ts"
import { ArtifactView } from "#renderer/content/artifact/artifact-view.tsx"
import { artifactKind } from "#renderer/content/artifact/kind.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { ToolButton } from "#renderer/kit/control/tool-button.tsx"
import { getFilename } from "#renderer/kit/path.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import {
  createFilesController,
  type FilesController,
  type FilesPanelProps
} from "#renderer/workbench/files/files-controller.ts"
import { createFileContent } from "#renderer/workbench/files/folder.ts"
import { FileList } from "#renderer/workbench/files/list/files-list.tsx"
import { Empty, Failure, Loading, Notices } from "#renderer/workbench/files/notices.tsx"
import "./files-panel.css"

export function FilesPanel(props: FilesPanelProps) {
  const panel = createFilesController(props)
  let list!: HTMLDivElement

  function goBack() {
    const row = list.querySelector<HTMLElement>(`[data-path="${CSS.escape(panel.selected())}"]`)
    panel.select("")
    row?.focus()
  }

  return (
    <div data-component="files-panel" hidden={!props.active}>
      {/* Hidden instead of removed, so that the list keeps its scroll position. */}
      <div ref={list} data-slot="files-view" hidden={panel.selected() !== ""}>
        <FileList panel={panel} />
      </div>
      <Show when={panel.selected()} keyed>
        {(path) => <FileView panel={panel} path={path} onBack={goBack} />}
      </Show>
    </div>
  )
}

function FileView(props: { panel: FilesController; path: string; onBack: () => void }) {
  const { t } = useLanguage()
  const [attempt, setAttempt] = createSignal(0)
  /** A new object if the file has changed, which triggers a reload. */
  const entry = createMemo(() => props.panel.allFiles().find(({ path }) => path === props.path))
  const isTooLarge = () => (entry()?.size ?? 0) > MAX_SHOWN_BYTES
  /** After a change of conversation, a file can be open before the folder's listing has its size. */
  const isListed = createMemo(() => Boolean(props.panel.folder()?.listing() || props.panel.folder()?.failed()))
  const file = createFileContent(
    () => props.panel.folder()?.read(props.path),
    () => artifactKind(props.path) && isListed() && !isTooLarge() && [entry(), attempt()]
  )
  let view!: HTMLDivElement
  // The row that had the focus is hidden now.
  onMount(() => view.parentElement?.contains(document.activeElement) && view.focus())

  function reload() {
    setAttempt((count) => count + 1)
    props.panel.refresh()
  }

  return (
    <div ref={view} data-slot="files-view" tabIndex={-1}>
      <header data-slot="files-header">
        <ToolButton icon="back" label={t("quorvel.files.back")} onClick={() => props.onBack()} />
        <h2 title={props.path}>{getFilename(props.path)}</h2>
        <Button size="compact" disabled={props.panel.state.saving} onClick={() => props.panel.save(props.path)}>
          {t("quorvel.files.save")}
        </Button>
        <ToolButton icon="reload" label={t("quorvel.resources.refresh")} onClick={reload} />
        <Show when={props.panel.canReveal()}>
          <ToolButton icon="reveal" label={t("quorvel.files.reveal")} onClick={() => props.panel.reveal(props.path)} />
        </Show>
      </header>
      <Notices panel={props.panel} />
      <Switch fallback={<Loading />}>
        <Match when={!artifactKind(props.path)}>
          <Empty icon="file">{t("quorvel.files.noPreview")}</Empty>
        </Match>
        <Match when={isTooLarge()}>
          <Failure>{t("quorvel.artifact.size")}</Failure>
        </Match>
        <Match when={file().failed}>
          <Failure onRetry={reload}>{t("quorvel.files.readFailed")}</Failure>
        </Match>
        <Match when={file().content}>
          <div data-slot="files-preview">
            <ArtifactView nameless path={props.path} content={file().content} readFile={props.panel.folder()?.read} />
          </div>
        </Match>
      </Switch>
    </div>
  )
}
