// The panel beside the rail: one project, its workspaces and their conversations.

import { createMemo, createSignal, Show } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { flag } from "#renderer/kit/part.ts"
import { useClassicLayout } from "#renderer/layout/classic/classic-layout-controller.ts"
import { ProjectHeader } from "#renderer/layout/classic/panel/header.tsx"
import { EmptyProjects, GettingStarted } from "#renderer/layout/classic/panel/notice.tsx"
import { SortableList } from "#renderer/layout/classic/sidebar/sorting/sortable-list.tsx"
import { SortableWorkspace } from "#renderer/layout/classic/sidebar/workspace/group.tsx"
import { LocalWorkspace } from "#renderer/layout/classic/sidebar/workspace/local.tsx"
import { WorkspaceDragOverlay } from "#renderer/layout/classic/sidebar/workspace/overlay.tsx"
import { useVisit } from "#renderer/layout/classic/visit.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import type { LocalProject } from "#renderer/sync/server/bundle.ts"
import "./classic-panel.css"

/**
 * merged may be left out and then counts as true. Only an explicit false marks the panel as a
 * flyout.
 */
interface PanelProps {
  /**
   * While this returns undefined, the panel shows the empty notice in place of a project.
   */
  project: () => LocalProject | undefined
  mobile?: boolean | undefined
  /** False while it flies out over the page. */
  merged?: boolean
}

/**
 * Chooses its content in two steps: without a project the empty notice, otherwise the header and
 * one of two lists, depending on whether workspaces are enabled for that project. GettingStarted
 * stands outside both choices, so it can appear with or without a project. The header is steady
 * unless the panel is a flyout on a wide layout, that is, unless merged is false and mobile is
 * unset.
 */
export function SidebarPanel(props: PanelProps) {
  // Keeps its own previous value when the prop turns undefined, so children that are being removed
  // can still read a project. Show tests the prop itself, and by the time its content is drawn the
  // memo holds a value, which is what makes project()! valid in there.
  const { workspaces } = useClassicLayout()
  // What is drawn for a project may still ask for it while it goes.
  const project = createMemo<LocalProject | undefined>((last) => props.project() ?? last)
  return (
    <div data-component="classic-panel" data-merged={flag(props.merged !== false)}>
      <Show when={props.project()} fallback={<EmptyProjects />}>
        <ProjectHeader project={project()!} steady={Boolean(props.mobile) || props.merged !== false} />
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
 * For a project without workspaces: one list for the project itself, with new sessions starting in
 * its root.
 */
function Sessions(props: ListProps) {
  const [{ sidebar, sessions }, visit, { t }] = [useClassicLayout(), useVisit(), useLanguage()]

  function start() {
    sidebar.clearHoverProjectSoon()
    visit.newSession(props.project.worktree)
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

function Workspaces(props: ListProps) {
  const [{ sessions, changes, workspaces, sidebar }, { t }] = [useClassicLayout(), useLanguage()]
  // The key of the workspace being dragged, undefined between drags. The overlay receives the
  // accessor rather than its value, so it follows the drag.
  const [dragged, setDragged] = createSignal<string>()

  function create(event: MouseEvent) {
    // detail is the click count: the second click of a double click (detail 2) creates no second
    // workspace, while pressing the button by keyboard (detail 0) still passes.
    if (event.detail > 1) return
    sidebar.clearHoverProjectSoon()
    void changes.createWorkspace(props.project)
  }

  // The end of a drag only clears the signal. Changes of order are handled in onDragOver, while
  // the drag lasts.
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
