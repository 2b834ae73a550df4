/*
 * Draws the content of a workspace's header: a branch icon or spinner, the kind of workspace, its
 * name and a chevron. The project's root shows its branch, or its folder name if there is none, as
 * plain text; other workspaces show an inline editor whose saved text goes through `save`. Whether
 * that editor is open is decided outside, through the id built here.
 */
import { Show } from "solid-js"
import { Spinner } from "#renderer/kit/display/spinner.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { getFilename } from "#renderer/kit/path.ts"
import type { WorkspaceSidebarContext } from "#renderer/layout/classic/sidebar/classic-sidebar-context.ts"
import type { InlineEditorController } from "#renderer/layout/classic/sidebar/inline-editor.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"

interface WorkspaceHeaderProps {
  directory: string
  projectId: string | undefined
  /** Whether the directory is the project's root. */
  local: () => boolean
  /** Whether the workspace is being created, reset or deleted. */
  busy: () => boolean
  branch: () => string | undefined
  open: () => boolean
  InlineEditor: InlineEditorController["InlineEditor"]
  workspaceValue: () => string
  workspaceEditActive: () => boolean
  renameWorkspace: WorkspaceSidebarContext["renameWorkspace"]
  setEditor: InlineEditorController["setEditor"]
}

export function WorkspaceHeader(props: WorkspaceHeaderProps) {
  const { t } = useLanguage()

  // A name of only spaces is dropped and the old one stays. Otherwise "  docs " is saved as
  // "docs", and the editor's value is then set from the workspace's label, not from the typed
  // text.
  function save(given: string) {
    const name = given.trim()
    if (!name) return
    props.renameWorkspace(props.directory, name, props.projectId, props.branch())
    props.setEditor({ value: props.workspaceValue() })
  }

  return (
    <>
      <Show when={props.busy()} fallback={<Icon name="branch" size="small" />}>
        <Spinner />
      </Show>
      <span data-slot="type">{t(props.local() ? "workspace.type.local" : "workspace.type.sandbox")}</span>
      <Show
        when={props.local()}
        fallback={
          <props.InlineEditor
            id={workspaceEditorID(props.directory)}
            value={props.workspaceValue}
            class="classic-name"
            editing={props.workspaceEditActive()}
            openOnDblClick={false}
            onSave={save}
          />
        }
      >
        <span class="classic-name">{props.branch() ?? getFilename(props.directory)}</span>
      </Show>
      <Icon data-slot="chevron" name={props.open() ? "chevron-down" : "chevron-right"} size="small" />
    </>
  )
}

/**
 * Every place that opens or tests this editor must use this function, or the ids would not match.
 */
export const workspaceEditorID = (directory: string) => `workspace:${directory}`
