/*
 * Draws the top of a project's panel: its name, editable in place, its shortened root path with
 * the full one in a tooltip, and a menu of actions on the project. The menu derives its state from
 * the project's root and its workspaces, and hands each action to the layout, notification or
 * dialog code. Nothing is stored here, so labels and disabled items follow the shared state.
 */
import { useProjectDialog } from "#renderer/dialogs/project/open.tsx"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { Menu } from "#renderer/kit/menu/menu.tsx"
import { flag } from "#renderer/kit/part.ts"
import { Tooltip } from "#renderer/kit/popup/tooltip.tsx"
import { useClassicLayout } from "#renderer/layout/classic/classic-layout-controller.ts"
import { base64Encode } from "#renderer/platform/base64.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useLayout } from "#renderer/state/layout/layout.ts"
import { useNotification } from "#renderer/state/notification/notification.ts"
import { displayName } from "#renderer/state/project/avatar.ts"
import { shortenHome } from "#renderer/state/project/shorten-home.ts"
import type { LocalProject } from "#renderer/sync/server/bundle.ts"
import { useServerBundle } from "#renderer/sync/server/server-choice.ts"

/** `alwaysShowMenu`: the menu's button is visible without hovering. */
export function ProjectHeader(props: { project: LocalProject; alwaysShowMenu: boolean }) {
  const { sidebar, projects } = useClassicLayout()
  const bundle = useServerBundle({})
  // The editor comes from the sidebar's shared controller, which holds one active id at a time.
  // Names with the same id would therefore open their fields together, so the id has to be unique
  // among the names shown.
  const { InlineEditor } = sidebar.editor

  return (
    <header data-slot="project" data-steady={flag(props.alwaysShowMenu)}>
      <div>
        <InlineEditor
          // All folders outside a repository share one project id.
          id={`project:${props.project.id === "global" ? props.project.worktree : props.project.id}`}
          value={() => displayName(props.project)}
          onSave={(name) => void projects.renameProject(props.project, name)}
          class="qv-project-name"
          stopPropagation
        />
        <Tooltip placement="bottom" gutter={2} contentStyle={{ "max-width": "640px" }} value={props.project.worktree}>
          <span data-slot="path">{shortenHome(props.project.worktree, bundle().sync.data.path.home)}</span>
        </Tooltip>
      </div>
      <ProjectMenu project={props.project} />
    </header>
  )
}

function ProjectMenu(props: { project: LocalProject }) {
  const { workspaces, projects } = useClassicLayout()
  const { sidebar } = useLayout()
  const { t } = useLanguage()
  const notification = useNotification()
  const bundle = useServerBundle({})
  const edit = useProjectDialog()
  // Functions rather than constants, here and below, so that they follow the project prop when it
  // changes.
  const root = () => props.project.worktree
  const slug = () => base64Encode(root())
  const isOn = () => workspaces.enabled(props.project)
  // A git project can switch either way. Without git the item is enabled only where
  // sidebar.workspaces already yields true for the root, so a setting that is on can still be
  // turned off.
  const canToggle = () => props.project.vcs === "git" || sidebar.workspaces(root())()
  // Directories of the project with at least one unseen notification. The filter makes a new
  // array, so marking entries as viewed while looping over it skips none.
  const unseen = () =>
    workspaces.workspaceIds(props.project).filter((directory) => notification.project.unseenCount(directory) > 0)

  function showEditProjectDialog() {
    // Read once per click, so the server and the project list given to the dialog belong to the
    // same bundle, even if another server is chosen while it is open.
    const { sdk, projects: listed } = bundle()
    const path = root()
    // Passes a lookup by root instead of the project object, because list entries are replaced
    // when a project changes. The dialog can thus get the current entry, or undefined once the
    // project has left the list.
    void edit(sdk.server, () => listed.list().find(({ worktree }) => worktree === path))
  }

  return (
    <Menu placement="bottom-end">
      <Menu.Trigger
        as={IconButton}
        variant="ghost-muted"
        size="small"
        icon="dot-grid"
        aria-label={t("common.moreOptions")}
        data-action="project-menu"
        data-project={slug()}
      />
      <Menu.Portal>
        <Menu.Content>
          <Menu.Item deferSelect onSelect={showEditProjectDialog}>
            {t("common.edit")}
          </Menu.Item>
          <Menu.Item
            data-action="project-workspaces-toggle"
            data-project={slug()}
            disabled={!canToggle()}
            onSelect={() => sidebar.setWorkspaces(root(), !isOn())}
          >
            {t(isOn() ? "sidebar.workspaces.disable" : "sidebar.workspaces.enable")}
          </Menu.Item>
          <Menu.Item
            data-action="project-clear-notifications"
            data-project={slug()}
            disabled={unseen().length === 0}
            onSelect={() => unseen().forEach(notification.project.markViewed)}
          >
            {t("sidebar.project.clearNotifications")}
          </Menu.Item>
          <Menu.Separator />
          <Menu.Item
            data-action="project-close-menu"
            data-project={slug()}
            onSelect={() => projects.closeProject(root())}
          >
            {t("common.close")}
          </Menu.Item>
        </Menu.Content>
      </Menu.Portal>
    </Menu>
  )
}
