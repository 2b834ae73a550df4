/*
 * Lays out the sidebar as a rail of sortable project tiles with buttons below, and a panel next to
 * it. Data, labels and handlers all arrive through props, and the only thing derived and kept here
 * is a map from project root to project. The sortable list works on the roots, while each tile
 * looks its project up in that map. The panel stays mounted when closed and is merely made inert.
 */
import { createMemo, type JSX, Show } from "solid-js"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { flag } from "#renderer/kit/part.ts"
import { Tooltip, TooltipKeybind } from "#renderer/kit/popup/tooltip.tsx"
import type { RowDrag } from "#renderer/layout/classic/sidebar/row-dragging.tsx"
import { SortableList } from "#renderer/layout/classic/sidebar/sortable-list.tsx"
import type { LocalProject } from "#renderer/sync/server/bundle.ts"
import "./classic-sidebar-content.css"

interface SidebarContentProps {
  /** Shown in the drawer of a narrow window. */
  mobile?: boolean
  /** Whether the panel is open. */
  opened: () => boolean
  /**
   * Gets every pointer movement over the rail, not just those over tiles.
   */
  aimMove: (event: PointerEvent) => void
  /**
   * The order here is the order of the tiles. Roots must be unique: of two entries with the same
   * worktree only one tile remains, showing the later entry.
   */
  projects: () => readonly LocalProject[]
  /**
   * Receives an accessor, not a project. It has to be read inside the tile's markup or effects, or
   * the tile won't show later changes.
   */
  renderProject: (project: () => LocalProject) => JSX.Element
  renderProjectOverlay: () => JSX.Element
  handleDragStart: (drag: RowDrag) => void
  handleDragOver: (drag: RowDrag) => void
  handleDragEnd: () => void
  /**
   * Serves as the button's aria-label only if it is a plain string. Other elements appear in the
   * tooltip alone.
   */
  openProjectLabel: JSX.Element
  openProjectKeybind: () => string | undefined
  onOpenProject: () => void
  settingsLabel: () => string
  settingsKeybind: () => string | undefined
  onOpenSettings: () => void
  helpLabel: () => string
  onOpenHelp: () => void
  renderPanel: () => JSX.Element
}

/** The rail of project tiles, and beside it the panel of one project. */
export function SidebarContent(props: SidebarContentProps) {
  // The drawer counts as open whatever opened says, so its panel is never inert.
  const expanded = () => Boolean(props.mobile) || props.opened()
  const placement = () => (props.mobile ? "bottom" : "right")
  // Every change of a project creates new list entries, but its tile must not be rendered again.
  const byRoot = createMemo(() => new Map(props.projects().map((project) => [project.worktree, project])))

  // Keys are strings, which stay equal when a project object is replaced, so the row survives and
  // Show's accessor delivers the new object. A root that has left the map renders nothing. On the
  // closed panel, inert blocks focus and clicks while its content remains in the document.
  return (
    <div data-component="classic-sidebar" data-mobile={flag(props.mobile)}>
      <div data-slot="rail" onPointerMove={(event) => props.aimMove(event)}>
        <div data-slot="projects">
          <SortableList
            keys={[...byRoot().keys()]}
            onDragStart={props.handleDragStart}
            onDragOver={props.handleDragOver}
            onDragEnd={props.handleDragEnd}
            renderOverlay={props.renderProjectOverlay}
          >
            {(root) => <Show when={byRoot().get(root)}>{(project) => props.renderProject(project)}</Show>}
          </SortableList>
          <TooltipKeybind
            placement={placement()}
            title={props.openProjectLabel}
            keybind={(!props.mobile && props.openProjectKeybind()) || ""}
          >
            <IconButton
              variant="ghost"
              size="large"
              icon="plus"
              aria-label={typeof props.openProjectLabel === "string" ? props.openProjectLabel : undefined}
              onClick={() => props.onOpenProject()}
            />
          </TooltipKeybind>
        </div>
        <TooltipKeybind placement={placement()} title={props.settingsLabel()} keybind={props.settingsKeybind() ?? ""}>
          <IconButton
            variant="ghost"
            size="large"
            icon="settings-gear"
            aria-label={props.settingsLabel()}
            onClick={() => props.onOpenSettings()}
          />
        </TooltipKeybind>
        <Tooltip placement={placement()} value={props.helpLabel()}>
          <IconButton
            variant="ghost"
            size="large"
            icon="help"
            aria-label={props.helpLabel()}
            onClick={() => props.onOpenHelp()}
          />
        </Tooltip>
      </div>
      <div data-slot="panel" inert={!expanded()} aria-hidden={!expanded()}>
        {props.renderPanel()}
      </div>
    </div>
  )
}
