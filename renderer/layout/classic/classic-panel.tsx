// The panel beside the rail: one project, its workspaces and their conversations.

import "./classic-panel.css"
import { createMemo, createSignal, Show } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { flag } from "#renderer/kit/part.ts"
import { useClassicLayout } from "#renderer/layout/classic/classic-layout-controller.ts"
import { useConversationNavigation } from "#renderer/layout/classic/navigation/conversation-navigation.ts"
import { ProjectHeader } from "#renderer/layout/classic/project-header.tsx"
import type { WorkspaceSidebarContext } from "#renderer/layout/classic/sidebar/classic-sidebar-context.ts"
import { SortableList } from "#renderer/layout/classic/sidebar/sortable-list.tsx"
import { SortableWorkspace } from "#renderer/layout/classic/sidebar/workspace/group.tsx"
import { LocalWorkspace } from "#renderer/layout/classic/sidebar/workspace/sessions.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useProviders } from "#renderer/state/model/providers.ts"
import { useServerSync } from "#renderer/sync/mirror/server-sync.tsx"
import type { LocalProject } from "#renderer/sync/server/bundle.ts"

interface PanelProps {
  /**
   * Undefined if there is no project to show, which brings up the empty state.
   */
  project: () => LocalProject | undefined
  mobile?: boolean | undefined
  /** False while the panel is a flyout over the page. */
  merged?: boolean
}

/**
 * Shows one of three bodies: the empty state without a project, the grouped list if workspaces are
 * enabled for the project, and otherwise a plain list of sessions. The notice for new users stands
 * below each of them. A missing merged counts as true, so a flyout has to pass false explicitly.
 */
export function SidebarPanel(props: PanelProps) {
  const { workspaces } = useClassicLayout()
  // Keeps the last project, as components may still read it while they are removed.
  const project = createMemo<LocalProject | undefined>((last) => props.project() ?? last)
  // The outer condition has to test props.project() and not the memo. The memo never returns to
  // undefined once it has held a project, so with it the empty state would not come back after the
  // last project is closed. The children read the memo, which is set whenever the condition holds.
  return (
    <div data-component="classic-panel" data-merged={flag(props.merged !== false)}>
      <Show when={props.project()} fallback={<EmptyProjects />}>
        <ProjectHeader project={project()!} alwaysShowMenu={Boolean(props.mobile) || props.merged !== false} />
        <Show
          when={workspaces.enabled(project()!)}
          fallback={<Sessions project={project()!} mobile={Boolean(props.mobile)} />}
        >
          <Workspaces project={project()!} mobile={Boolean(props.mobile)} />
        </Show>
      </Show>
      <GettingStarted />
    </div>
  )
}

interface ListProps {
  project: LocalProject
  mobile: boolean
}

/**
 * The body for a project without workspaces. New conversations start in the project's root
 * directory.
 */
function Sessions(props: ListProps) {
  const { sidebar, sessions } = useClassicLayout()
  const conversations = useConversationNavigation()
  const { t } = useLanguage()

  function start() {
    // The panel may be a flyout over the page, so it is asked to close when the user moves on to
    // the conversation.
    sidebar.clearHoverProjectSoon()
    conversations.openNew(props.project.worktree)
  }

  return (
    <>
      <Button variant="ghost" size="small" icon="edit" data-slot="new" onClick={start}>
        {t("command.session.new")}
      </Button>
      <LocalWorkspace project={props.project} sortNow={sessions.sortNow} mobile={props.mobile} ctx={sidebar} />
    </>
  )
}

/**
 * The body for a project with workspaces: a sortable group for each workspace directory. The order
 * changes while the pointer is still moving, in the drag-over handler, so the end of the drag has
 * nothing left to do but clear the dragged directory.
 */
function Workspaces(props: ListProps) {
  const { sessions, changes, workspaces, sidebar } = useClassicLayout()
  const { t } = useLanguage()
  // Set at the start of a drag and cleared at its end. The overlay shows nothing while it is
  // undefined.
  const [dragged, setDragged] = createSignal<string>()

  function create(event: MouseEvent) {
    // The detail of a click event is its click count. A double click arrives as 1 and then 2, so
    // the second is dropped and just one workspace is created. A click made with the keyboard has
    // 0 and passes.
    if (event.detail > 1) return
    sidebar.clearHoverProjectSoon()
    void changes.createWorkspace(props.project)
  }

  return (
    <>
      <Button variant="ghost" size="small" icon="plus-small" data-slot="new" onClick={create}>
        {t("workspace.new")}
      </Button>
      <div
        ref={(element) => sidebar.setScrollContainerRef(element, props.mobile)}
        data-slot="workspaces"
        data-scrollable=""
      >
        <SortableList
          keys={workspaces.workspaceIds(props.project)}
          onDragStart={({ draggable }) => void setDragged(draggable)}
          onDragOver={(drag) => workspaces.handleWorkspaceDragOver(props.project, drag)}
          onDragEnd={() => void setDragged()}
          renderOverlay={() => (
            <WorkspaceDragOverlay
              sidebarProject={() => props.project}
              activeWorkspace={dragged}
              workspaceLabel={workspaces.workspaceLabel}
            />
          )}
        >
          {(directory) => (
            <SortableWorkspace
              directory={directory}
              project={props.project}
              sortNow={sessions.sortNow}
              mobile={props.mobile}
              ctx={sidebar}
            />
          )}
        </SortableList>
      </div>
    </>
  )
}

/**
 * Depends on no project, so it can render where the other bodies can't. Its button starts the same
 * action as the command for opening a project.
 */
function EmptyProjects() {
  const { projects } = useClassicLayout()
  const { t } = useLanguage()
  return (
    <div data-slot="empty">
      <Icon name="folder" size="large" />
      <strong>{t("sidebar.empty.title")}</strong>
      <p>{t("sidebar.empty.description")}</p>
      <Button size="small" icon="folder-add-left" onClick={projects.chooseProject}>
        {t("command.project.open")}
      </Button>
    </div>
  )
}

/** Shown to users without a paid provider. */
function GettingStarted() {
  const { gettingStarted } = useClassicLayout()
  const providers = useProviders()
  const { t } = useLanguage()
  // Without the check of the size, an empty list of providers would pass as "no paid provider" and
  // show the notice. With three providers, none of them paid, it shows until it is dismissed; one
  // paid provider is enough to hide it.
  const isNew = () => !gettingStarted.dismissed() && providers.all().size > 0 && providers.paid().length === 0
  return (
    <Show when={isNew()}>
      <aside data-slot="getting-started">
        <strong>{t("sidebar.gettingStarted.title")}</strong>
        <p>{t("sidebar.gettingStarted.line1")}</p>
        <p>{t("sidebar.gettingStarted.line2")}</p>
        <Button variant="ghost" size="compact" onClick={gettingStarted.dismiss}>
          {t("common.dismiss")}
        </Button>
      </aside>
    </Show>
  )
}

/**
 * The project and the directory are accessors, so the overlay follows their changes while it stays
 * mounted.
 */
interface WorkspaceDragOverlayProps {
  sidebarProject: () => LocalProject | undefined
  /** The dragged directory. */
  activeWorkspace: () => string | undefined
  workspaceLabel: WorkspaceSidebarContext["workspaceLabel"]
}

/** Follows the pointer while a workspace is dragged. */
function WorkspaceDragOverlay(props: WorkspaceDragOverlayProps) {
  const sync = useServerSync()
  const { t } = useLanguage()

  // The project's root directory counts as the local workspace and any other directory as a
  // sandbox. With the worktree "/a/app", the directory "/a/app" gets the local type and "/a/app-2"
  // the sandbox type, each followed by " : " and the workspace's label.
  function label({ worktree, id }: LocalProject, directory: string) {
    // A drag should only read what is known about the directory, so child is told not to bootstrap
    // it. The branch comes from the store and may change the label while the overlay is visible.
    const [store] = sync().child(directory, { bootstrap: false })
    const type = t(directory === worktree ? "workspace.type.local" : "workspace.type.sandbox")
    return `${type} : ${props.workspaceLabel(directory, store.vcs.branch, id)}`
  }

  return (
    <Show when={props.sidebarProject()}>
      {(project) => (
        <Show when={props.activeWorkspace()}>
          {(directory) => <div data-component="workspace-overlay">{label(project(), directory())}</div>}
        </Show>
      )}
    </Show>
  )
}
