/*
 * Draws the buttons at the end of a workspace's header: a menu to rename, reset or delete it, and
 * a button for a new session where hovering is possible. Reset and delete only ask for a dialog,
 * with the project's root and the directory. Rename takes two steps: choosing it sets a pending
 * flag, and the editor opens when the menu has closed. The open and pending states belong to the
 * parent.
 */
import { Show } from "solid-js"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { Menu } from "#renderer/kit/menu/menu.tsx"
import { flag } from "#renderer/kit/part.ts"
import { Tooltip } from "#renderer/kit/popup/tooltip.tsx"
import type { WorkspaceSidebarContext } from "#renderer/layout/classic/sidebar/classic-sidebar-context.ts"
import type { InlineEditorController } from "#renderer/layout/classic/sidebar/inline-editor.tsx"
import { workspaceEditorID } from "#renderer/layout/classic/sidebar/workspace/header.tsx"
import { base64Encode } from "#renderer/platform/base64.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

interface WorkspaceActionsProps {
  directory: string
  /** Root of the project. */
  root: string
  local: () => boolean
  busy: () => boolean
  touch: () => boolean
  sidebarHovering: () => boolean
  menuOpen: () => boolean
  setMenuOpen: (open: boolean) => void
  /** True from choosing "rename" until the menu has closed, as the menu would take the focus from the text field. */
  pendingRename: () => boolean
  setPendingRename: (pending: boolean) => void
  openEditor: InlineEditorController["openEditor"]
  workspaceValue: () => string
  showResetWorkspaceDialog: WorkspaceSidebarContext["showResetWorkspaceDialog"]
  showDeleteWorkspaceDialog: WorkspaceSidebarContext["showDeleteWorkspaceDialog"]
  clearHoverProjectSoon: () => void
  navigateToNewSession: () => void
}

/** Visible while the row is hovered or focused. */
export function WorkspaceActions(props: WorkspaceActionsProps) {
  const { t } = useLanguage()
  const slug = () => base64Encode(props.directory)

  // Runs whenever the menu closes and hands back the focus. Without a pending rename the menu's
  // default stands. With one, `preventDefault` keeps the focus from returning to the trigger, the
  // flag is cleared so that the next closing is an ordinary one, and the editor opens with the
  // current name.
  function finishClosing(event: Event) {
    if (!props.pendingRename()) return
    event.preventDefault()
    props.setPendingRename(false)
    props.openEditor(workspaceEditorID(props.directory), props.workspaceValue())
  }

  // Stops the click from reaching elements around the button, then lets the hovered project go
  // before the page changes.
  function startSession(event: MouseEvent) {
    event.preventDefault()
    event.stopPropagation()
    props.clearHoverProjectSoon()
    props.navigateToNewSession()
  }

  // The menu is modal only while the sidebar is not being hovered. The root can't be renamed,
  // reset or deleted here, and a busy workspace can't be reset or deleted, though it can still be
  // renamed.
  return (
    <div data-slot="actions" data-menu-open={flag(props.menuOpen())}>
      <Menu
        placement="bottom-end"
        modal={!props.sidebarHovering()}
        open={props.menuOpen()}
        onOpenChange={props.setMenuOpen}
      >
        <Tooltip placement="top" value={t("common.moreOptions")}>
          <Menu.Trigger
            as={IconButton}
            variant="ghost-muted"
            size="small"
            icon="dot-grid"
            aria-label={t("common.moreOptions")}
            data-action="workspace-menu"
            data-workspace={slug()}
          />
        </Tooltip>
        <Menu.Portal>
          <Menu.Content onCloseAutoFocus={finishClosing}>
            <Menu.Item disabled={props.local()} onSelect={() => props.setPendingRename(true)}>
              {t("common.rename")}
            </Menu.Item>
            <Menu.Item
              deferSelect
              disabled={props.local() || props.busy()}
              onSelect={() => props.showResetWorkspaceDialog(props.root, props.directory)}
            >
              {t("common.reset")}
            </Menu.Item>
            <Menu.Item
              deferSelect
              variant="danger"
              disabled={props.local() || props.busy()}
              onSelect={() => props.showDeleteWorkspaceDialog(props.root, props.directory)}
            >
              {t("common.delete")}
            </Menu.Item>
          </Menu.Content>
        </Menu.Portal>
      </Menu>
      <Show when={!props.touch()}>
        <Tooltip placement="top" value={t("command.session.new")}>
          <IconButton
            variant="ghost-muted"
            size="small"
            icon="edit"
            aria-label={t("command.session.new")}
            data-action="workspace-new-session"
            data-workspace={slug()}
            onClick={startSession}
          />
        </Tooltip>
      </Show>
    </div>
  )
}
