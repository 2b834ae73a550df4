// Fills the sidebar: the projects on its rail, and the panel of the current project.

import { createSignal, Show } from "solid-js"
import { useClassicLayout } from "#renderer/layout/classic/classic-layout-controller.ts"
import { SidebarPanel } from "#renderer/layout/classic/classic-panel.tsx"
import { SidebarContent } from "#renderer/layout/classic/sidebar/classic-sidebar-content.tsx"
import { ProjectIcon } from "#renderer/layout/classic/sidebar/project/icon.tsx"
import { ProjectTile } from "#renderer/layout/classic/sidebar/project/tile.tsx"
import { useCommand } from "#renderer/platform/command/command.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useSettingsDialog } from "#renderer/platform/settings/settings-dialog-context.tsx"
import { useLayout } from "#renderer/state/layout/layout.ts"
import { useServerSync } from "#renderer/sync/mirror/server-sync.tsx"
import type { LocalProject } from "#renderer/sync/server/bundle.ts"

/**
 * On mobile the panel is always rendered. Otherwise it depends on the docked sidebar being open;
 * while that is closed, the tiles can still preview their projects through the flyout.
 */
export function Sidebar(props: { mobile?: boolean }) {
  const classic = useClassicLayout()
  const command = useCommand()
  const { t } = useLanguage()
  // This list comes from the layout state and holds the projects in the order of the rail. It is
  // renamed to keep it apart from classic.projects, which handles navigation.
  const { projects: projectList, sidebar } = useLayout()
  // May be undefined, so the help button does nothing in that case. The settings button goes
  // through its command instead.
  const openShortcuts = useSettingsDialog("shortcuts")
  // The worktree of the dragged project, or undefined outside a drag. Tiles and overlay are both
  // identified by that path.
  const [dragged, setDragged] = createSignal<string>()

  return (
    <SidebarContent
      mobile={props.mobile}
      opened={sidebar.opened}
      aimMove={classic.flyout.aim.move}
      projects={projectList.list}
      renderProject={(project) => <Tile project={project()} mobile={props.mobile} />}
      renderProjectOverlay={() => <ProjectDragOverlay projects={projectList.list} activeProject={dragged} />}
      handleDragStart={({ draggable }) => void setDragged(draggable)}
      handleDragOver={({ draggable, droppable }) => {
        // Turns the tile under the pointer into a position. With the projects A, B and C, dragging
        // A over C gives 2, and A is moved there. A target that isn't in the list gives -1 and is
        // ignored.
        const to = projectList.list().findIndex(({ worktree }) => worktree === droppable)
        // Moves during the drag and not on the drop, so the rail shows the new order at once. The
        // handler for the end therefore only clears the dragged project.
        if (to >= 0) projectList.move(draggable, to)
      }}
      handleDragEnd={() => void setDragged()}
      openProjectLabel={t("command.project.open")}
      openProjectKeybind={() => command.keybind("project.open")}
      onOpenProject={classic.projects.chooseProject}
      settingsLabel={() => t("command.settings.open")}
      settingsKeybind={() => command.keybind("settings.open")}
      onOpenSettings={() => command.trigger("settings.open")}
      helpLabel={() => t("sidebar.help")}
      onOpenHelp={() => void openShortcuts?.()}
      renderPanel={() => (
        <Show when={props.mobile || sidebar.opened()}>
          <SidebarPanel project={classic.projects.panelProject} mobile={props.mobile} />
        </Show>
      )}
    />
  )
}

/**
 * Connects one project of the rail to the shared controller. Most values are passed as functions,
 * so that a tile updates when the route, the sessions or the flyout change, without being created
 * again.
 */
function Tile(props: { project: LocalProject; mobile?: boolean | undefined }) {
  const classic = useClassicLayout()
  const sync = useServerSync()
  const { sidebar } = useLayout()
  const { workspaces, sessions, flyout, projects } = classic
  // The first element of the pair is the store. Bootstrapping is turned off because labels are
  // needed for every workspace of a tile, and showing a label should not start loading its
  // directory.
  const branchOf = (directory: string) => sync().child(directory, { bootstrap: false })[0].vcs.branch
  return (
    <ProjectTile
      project={props.project}
      mobile={props.mobile}
      selected={() => projects.current()?.worktree === props.project.worktree}
      workspaceEnabled={() => workspaces.enabled(props.project)}
      projectSessions={() => sessions.sessionsOf(props.project.worktree)}
      workspaces={() => workspaces.workspaceIds(props.project)}
      workspaceSessions={sessions.sessionsOf}
      label={(directory) => workspaces.workspaceLabel(directory, branchOf(directory), props.project.id)}
      ctx={{
        sessionProps: classic.sidebar,
        sidebarOpened: sidebar.opened,
        // The flyout holds one hovered root, so at most one project has its preview open.
        previewOpen: (root) => flyout.hovered() === root,
        onHoverOpenChanged: flyout.setPreview,
        openSidebar: sidebar.open,
        navigateToProject: projects.navigateToProject,
        aim: flyout.aim
      }}
    />
  )
}

/** Follows the pointer while a project is dragged. */
const ProjectDragOverlay = (props: {
  /**
   * The overlay looks the dragged path up in this list on each change. If the project is removed
   * during the drag, nothing is found and the overlay disappears.
   */
  projects: () => readonly LocalProject[]
  /** Root directory of the dragged project. */
  activeProject: () => string | undefined
}) => (
  <Show when={props.projects().find(({ worktree }) => worktree === props.activeProject())}>
    {(project) => <ProjectIcon project={project()} />}
  </Show>
)
