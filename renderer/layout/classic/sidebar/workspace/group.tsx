// A workspace in the panel: its header, and its sessions while it is expanded.

import { useParams } from "@solidjs/router"
import { createMemo, createSignal, Show } from "solid-js"
import { pathKey } from "#renderer/kit/path-key.ts"
import { useConversationNavigation } from "#renderer/layout/classic/navigation/conversation-navigation.ts"
import type { WorkspaceSidebarContext } from "#renderer/layout/classic/sidebar/classic-sidebar-context.ts"
import { workspaceEditorID, WorkspaceHeader } from "#renderer/layout/classic/sidebar/workspace/header.tsx"
import { useDirectorySessions, WorkspaceSessionList } from "#renderer/layout/classic/sidebar/workspace/sessions.tsx"
import { WorkspaceActions } from "#renderer/layout/classic/sidebar/workspace/workspace-actions.tsx"
import { base64Encode } from "#renderer/platform/base64.ts"
import { useServerSync } from "#renderer/sync/mirror/server-sync.tsx"
import type { LocalProject } from "#renderer/sync/server/bundle.ts"
import "./group.css"

interface SortableWorkspaceProps {
  directory: string
  project: LocalProject
  sortNow: () => number
  mobile?: boolean
  ctx: WorkspaceSidebarContext
}

/** Must be inside a `SortableList` whose keys are the directories. */
export function SortableWorkspace(props: SortableWorkspaceProps) {
  const sync = useServerSync()
  const conversations = useConversationNavigation()
  // Both signals live here and are handed to `WorkspaceActions`, which has no state of its own:
  // the menu sets them, and its closing turns a pending rename into an open editor.
  const [menuOpen, setMenuOpen] = createSignal(false)
  const [pendingRename, setPendingRename] = createSignal(false)
  const editor = () => props.ctx.editor

  const slug = () => base64Encode(props.directory)
  // The header needs the branch even while the group is collapsed. `bootstrap: false` reads the
  // directory's store without starting the load that expanding the group is meant to trigger.
  const branch = createMemo(() => sync().child(props.directory, { bootstrap: false })[0].vcs.branch)
  const local = () => props.directory === props.project.worktree
  const busy = () => props.ctx.isBusy(props.directory)
  const open = () => props.ctx.isExpanded(props.directory)
  const name = () => props.ctx.workspaceLabel(props.directory, branch(), props.project.id)
  // The id must be built by `workspaceEditorID`, as the header and the menu do, because the editor
  // state in `ctx` is shared and only the id tells which workspace is being renamed.
  const isRenamed = () => editor().editorOpen(workspaceEditorID(props.directory))

  // Written once because it is placed either inside the button or, during a rename, directly in
  // the handle. It passes accessors rather than values, so the header follows changes of branch,
  // name and state by itself.
  const Header = () => (
    <WorkspaceHeader
      directory={props.directory}
      projectId={props.project.id}
      local={local}
      busy={busy}
      branch={branch}
      open={open}
      InlineEditor={editor().InlineEditor}
      workspaceValue={name}
      workspaceEditActive={isRenamed}
      renameWorkspace={props.ctx.renameWorkspace}
      setEditor={editor().setEditor}
    />
  )

  return (
    <section data-component="workspace-group" data-workspace={slug()}>
      <div data-slot="head">
        <div data-slot="handle" data-drag-handle="">
          {/* Inside a button, a space typed into the field would count as a click. */}
          <Show when={!isRenamed()} fallback={<Header />}>
            <button
              type="button"
              aria-expanded={open()}
              onClick={() => props.ctx.setExpanded(props.directory, !open())}
            >
              <Header />
            </button>
          </Show>
        </div>
        <WorkspaceActions
          directory={props.directory}
          root={props.project.worktree}
          local={local}
          busy={busy}
          touch={isTouchDriven}
          sidebarHovering={props.ctx.sidebarHovering}
          menuOpen={menuOpen}
          setMenuOpen={setMenuOpen}
          pendingRename={pendingRename}
          setPendingRename={setPendingRename}
          openEditor={editor().openEditor}
          workspaceValue={name}
          showResetWorkspaceDialog={props.ctx.showResetWorkspaceDialog}
          showDeleteWorkspaceDialog={props.ctx.showDeleteWorkspaceDialog}
          clearHoverProjectSoon={props.ctx.clearHoverProjectSoon}
          navigateToNewSession={() => conversations.openNew(props.directory)}
        />
      </div>
      <Show when={open()}>
        <Sessions {...props} slug={slug()} />
      </Show>
    </section>
  )
}

/** A separate component, as a directory is loaded only once its group is expanded. */
function Sessions(props: SortableWorkspaceProps & { slug: string }) {
  // A route without an `id` is the page of a new session; `showsNew` relies on this.
  const params = useParams<{ id?: string }>()
  // The directory and the time are passed as functions, so the list follows the props when they
  // change instead of keeping the first values.
  const list = useDirectorySessions(
    () => props.directory,
    () => props.sortNow()
  )
  // Shown if the header's button can't be hovered, if there are no sessions, or if the page is already the new session.
  const showsNew = () =>
    isTouchDriven() ||
    (!list.loading() && list.sessions().length === 0) ||
    (!params.id && pathKey(props.ctx.currentDirectory() ?? "") === pathKey(props.directory))

  // `list` supplies the sessions, the loading state and the paging together, so its property names
  // have to match the props of `WorkspaceSessionList`.
  return (
    <WorkspaceSessionList slug={() => props.slug} mobile={props.mobile} showNew={showsNew} ctx={props.ctx} {...list} />
  )
}

/**
 * Asks the browser at each call and is not a signal, so a change of input device alone updates
 * nothing. On a touch screen without hover it is true: the header's new-session button is left
 * out, and the list shows its own entry instead.
 */
const isTouchDriven = () => matchMedia("(hover: none)").matches
