// Reviews the changed files one at a time.

import { useLocale } from "@kobalte/core/i18n"
import { For, type JSX, Match, onCleanup, Show, Switch } from "solid-js"
import { type DiffStyle, DiffStyleChoice, HINT_DELAY_MS, IconChoice } from "#renderer/content/review/panel/choice.tsx"
import type { ExpandMode } from "#renderer/content/review/panel/review-panel-state.ts"
import { SessionFilePanel, SessionFilePanelEmpty } from "#renderer/content/review/panel/shell.tsx"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { isComposing } from "#renderer/kit/keyboard.ts"
import { adjacentItem } from "#renderer/kit/list/adjacent.ts"
import { TooltipKeybind } from "#renderer/kit/popup/tooltip.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./review-panel.css"

interface ReviewProps {
  files: readonly string[]
  /**
   * If this is undefined, the empty element is shown instead of the preview, even if there are
   * files.
   */
  activeFile: string | undefined
  onSelectFile: (path: string) => void
  /** The title and the stats move into the toolbar while the sidebar is closed. */
  title: JSX.Element
  stats: JSX.Element
  sidebar: JSX.Element
  sidebarOpen: boolean
  /**
   * Decides whether the step buttons, the choices at the end and the preview are shown. An empty
   * list of files only disables the step buttons.
   */
  hasDiffs: boolean
  empty: JSX.Element
  preview: JSX.Element
  diffStyle: DiffStyle
  onDiffStyleChange?: ((style: DiffStyle) => void) | undefined
  expandMode: ExpandMode
  onExpandModeChange: (mode: ExpandMode) => void
}

/**
 * The offsets count along the list, not across the screen: which arrow key makes a step depends on
 * the reading direction.
 */
const STEPS = [
  { offset: -1, icon: "arrow-left", label: "ui.sessionReviewV2.previousFile" },
  { offset: 1, icon: "arrow-right", label: "ui.sessionReviewV2.nextFile" }
] as const

/**
 * The panel doesn't hold the active file itself. Buttons and arrow keys both end in onSelectFile,
 * and the preview moves on only when the parent passes a new activeFile.
 */
export function SessionReviewPanel(props: ReviewProps) {
  const { t } = useLanguage()
  const navigation = createFileNavigation(props)
  return (
    <SessionFilePanel
      sidebar={props.sidebar}
      // Without the sidebar, only the toolbar leads to the other modes, even if this one has no changes.
      toolbar={props.hasDiffs || !props.sidebarOpen}
      toolbarStart={
        <>
          <Show when={!props.sidebarOpen}>
            <div data-component="review-summary">
              {props.title}
              {props.stats}
              <Show when={props.files.length > 0}>
                <span data-slot="review-position">
                  {navigation.index() + 1}/{props.files.length}
                </span>
              </Show>
            </div>
          </Show>
          <For each={props.hasDiffs && STEPS}>
            {({ offset, icon, label }) => (
              <TooltipKeybind
                title={t(label)}
                keybind={offset * navigation.rightStep() > 0 ? "→" : "←"}
                openDelay={HINT_DELAY_MS}
                inactive={props.files.length === 0}
              >
                <IconButton
                  variant="ghost"
                  icon={icon}
                  aria-label={t(label)}
                  disabled={props.files.length === 0}
                  onClick={() => navigation.step(offset)}
                />
              </TooltipKeybind>
            )}
          </For>
        </>
      }
      toolbarEnd={
        <Show when={props.hasDiffs}>
          <IconChoice
            label={t("ui.sessionReviewV2.expandMode")}
            options={{
              expand: t("ui.sessionReviewV2.showAllLines"),
              collapse: t("ui.sessionReviewV2.hideNonDiffLines")
            }}
            value={props.expandMode}
            onChange={props.onExpandModeChange}
          />
          <DiffStyleChoice value={props.diffStyle} onChange={props.onDiffStyleChange} />
        </Show>
      }
    >
      <Switch fallback={<SessionFilePanelEmpty>{props.empty}</SessionFilePanelEmpty>}>
        <Match when={props.hasDiffs && props.activeFile}>{props.preview}</Match>
      </Switch>
    </SessionFilePanel>
  )
}

/** The left and right arrow keys step through the files, unless the focused element needs them itself. */
function createFileNavigation(props: ReviewProps) {
  const { direction } = useLocale()
  // In a right-to-left layout, the right arrow key goes back. The hints follow: the button with
  // offset -1 gives -1 * -1 = 1, so it shows "→".
  const rightStep = () => (direction() === "rtl" ? -1 : 1)
  // A missing or unlisted active file gives -1, which becomes 0, so the position reads 1 and a
  // step starts from the first file.
  const index = () => Math.max(props.files.indexOf(props.activeFile ?? ""), 0)
  // Needs at least one file, which the assertion relies on: the buttons are disabled for an empty
  // list, and the key handler returns early.
  const step = (offset: number) => props.onSelectFile(adjacentItem(props.files, index(), offset)!)

  function onKeyDown(event: KeyboardEvent) {
    const offset = { ArrowLeft: -1, ArrowRight: 1 }[event.key]
    // Leaves alone other keys, keys that a handler has already used, shortcuts, and keys that
    // belong to an input method. Shift is not checked, so an arrow with Shift steps too.
    if (!offset || event.defaultPrevented || event.ctrlKey || event.metaKey || event.altKey || isComposing(event))
      return
    // Comes before preventDefault, so that the key keeps its normal effect when no step is made,
    // such as moving the cursor in a text field.
    if (props.files.length === 0 || usesArrowKeys(event.target)) return
    event.preventDefault()
    step(offset * rightStep())
  }

  // On the window, so that all handlers on the document run first.
  window.addEventListener("keydown", onKeyDown)
  // Without this, a closed panel would go on stepping through its files.
  onCleanup(() => window.removeEventListener("keydown", onKeyDown))
  return { index, step, rightStep }
}

/**
 * As closest starts at the element itself and goes up, this covers a focused input as well as a
 * button anywhere inside a dialog or menu.
 */
const usesArrowKeys = (target: EventTarget | null) =>
  target instanceof HTMLElement &&
  (target.isContentEditable || target.closest("input, textarea, select, audio, [role=dialog], [role=menu]") !== null)
