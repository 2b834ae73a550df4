/*
 * Draws the sidebar of a file panel, with a filter field above the caller's list and a handle for
 * the width, and a separate button that toggles it. The open state, the width and the filter text
 * all belong to the caller: the components here display them and report changes through callbacks.
 * The sidebar passes its own props on to the filter field, which is linked to the list of results
 * by ids.
 */
import { type JSX, onMount, type ParentProps, Show } from "solid-js"
import { SIDEBAR_WIDTH } from "#renderer/content/review/panel/review-panel-state.ts"
import { TextInput } from "#renderer/kit/control/field/text-input.tsx"
import { ToolButton } from "#renderer/kit/control/tool-button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { ResizeHandle } from "#renderer/kit/panel/resize/handle.tsx"
import { flag } from "#renderer/kit/part.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./sidebar.css"

interface FilterProps {
  filter: string
  onFilterChange: (text: string) => void
  onFilterKeyDown: (event: KeyboardEvent) => void
  /**
   * Called each time the field is mounted, so again with a new input after the sidebar was closed
   * and reopened.
   */
  filterRef?: ((input: HTMLInputElement) => void) | undefined
  /** The id of the list of results. */
  filterControls: string
  /**
   * The id of the highlighted result. It lets a screen reader announce the result while the focus
   * stays in the input.
   */
  filterActiveDescendant: string | undefined
  filterExpanded: boolean
}

interface SidebarProps extends FilterProps, ParentProps {
  /**
   * Closing removes the sidebar from the page instead of hiding it, so anything that must survive
   * has to be kept by the caller.
   */
  open: boolean
  title?: JSX.Element
  stats?: JSX.Element
  width: number
  /**
   * Receives the sizes from the handle, and the default of 240 on a double click.
   */
  onWidthChange: (width: number) => void
  transition?: boolean | undefined
}

/** The children must scroll by themselves. */
export function SessionReviewSidebar(props: SidebarProps) {
  const { t } = useLanguage()
  return (
    <Show when={props.open}>
      <aside
        data-component="file-panel-sidebar"
        data-animated={flag(props.transition)}
        style={{ "--width": `${props.width}px` }}
      >
        <header>
          <div data-slot="file-panel-sidebar-title">{props.title}</div>
          {props.stats}
        </header>
        <Filter {...props} />
        <div data-slot="file-panel-sidebar-body">{props.children}</div>
        <ResizeHandle
          label={t("ui.fileTree.label")}
          direction="horizontal"
          size={props.width}
          min={SIDEBAR_WIDTH.min}
          max={SIDEBAR_WIDTH.max}
          onResize={props.onWidthChange}
          onDblClick={() => props.onWidthChange(SIDEBAR_WIDTH.default)}
        />
      </aside>
    </Show>
  )
}

/**
 * Only reports the click. The pressed look and aria-expanded follow the opened prop, so they
 * change once the caller has updated it.
 */
export function SessionReviewSidebarToggle(props: {
  opened: boolean
  disabled?: boolean | undefined
  onToggle: () => void
}) {
  const { t } = useLanguage()
  return (
    <ToolButton
      icon="filetree"
      label={t("ui.sessionReviewV2.toggleSidebar")}
      aria-expanded={props.opened}
      data-state={props.opened ? "pressed" : undefined}
      disabled={props.disabled}
      onClick={() => props.onToggle()}
    />
  )
}

/**
 * Typing and the clear button take the same path through onFilterChange, so clearing is the same
 * as reporting an empty text.
 */
function Filter(props: FilterProps) {
  const { t } = useLanguage()
  // The ref assigns this while the elements are created, which is before onMount runs.
  let input!: HTMLInputElement
  onMount(() => props.filterRef?.(input))
  return (
    <TextInput
      ref={input}
      type="search"
      role="combobox"
      aria-autocomplete="list"
      aria-controls={props.filterControls}
      aria-activedescendant={props.filterActiveDescendant}
      aria-expanded={props.filterExpanded}
      spellcheck={false}
      value={props.filter}
      placeholder={t("ui.sessionReviewV2.filterFiles")}
      aria-label={t("ui.sessionReviewV2.filterFiles")}
      leadingIcon={<Icon name="magnifying-glass" size="small" />}
      showClearButton={props.filter !== ""}
      clearLabel={t("ui.list.clearFilter")}
      onClearClick={() => props.onFilterChange("")}
      onInput={(event) => props.onFilterChange(event.currentTarget.value)}
      onKeyDown={(event) => props.onFilterKeyDown(event)}
    />
  )
}
