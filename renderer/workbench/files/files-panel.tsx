import { Show } from "solid-js"
import { useI18n } from "#renderer/kit/language/i18n.tsx"
import { FileView } from "#renderer/workbench/files/file-view.tsx"
import { createFilesController, type FilesPanelProps } from "#renderer/workbench/files/files-controller.ts"
import { FileList } from "#renderer/workbench/files/list/files-list.tsx"
import "./files-panel.css"

export function FilesPanel(props: FilesPanelProps) {
  const { t } = useI18n()
  const panel = createFilesController(props)
  let list!: HTMLDivElement

  function back() {
    const row = list.querySelector<HTMLElement>(`[data-path="${CSS.escape(panel.selected())}"]`)
    panel.select("")
    row?.focus()
  }

  return (
    <section data-component="files-panel" aria-label={t("quorvel.module.files")} hidden={!props.active}>
      {/* Hidden instead of removed, so that the list keeps its scroll position. */}
      <div ref={list} data-slot="files-view" hidden={panel.selected() !== ""}>
        <FileList panel={panel} />
      </div>
      <Show when={panel.selected()} keyed>
        {(path) => <FileView panel={panel} path={path} onBack={back} />}
      </Show>
    </section>
  )
}
