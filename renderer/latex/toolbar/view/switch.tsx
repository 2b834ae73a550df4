/*
 * Renders a segmented control for the three modes, a button for the jump to the PDF, and then the
 * children. The mode and the direction of the split come in as props and go back through
 * callbacks, so the parent owns both. What is kept here is the element of the split item and the
 * state of its menu. Hovering or focusing that item opens the menu, and a choice in it goes
 * through chooseLayout.
 */
import { createSignal, For, type ParentProps } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { SegmentedControl, SegmentedControlItem } from "#renderer/kit/control/segmented-control.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { ControlHint } from "#renderer/kit/popup/control-hint.tsx"
import type { LatexState } from "#renderer/latex/source/source-state.ts"
import { createLatexSplitLayoutMenu, LatexSplitLayoutMenu } from "#renderer/latex/toolbar/view/layout-menu.tsx"
import type { SplitLayout } from "#renderer/latex/toolbar/view/split.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./switch.css"

interface ViewSwitchProps extends ParentProps {
  mode: LatexState["mode"]
  /**
   * Isn't called when the control reports an empty value, so the parent always receives one of the
   * modes.
   */
  onModeChange: (mode: LatexState["mode"]) => void
  splitLayout: SplitLayout
  onSplitLayoutChange: (layout: SplitLayout) => void
  forwardDisabled: boolean
  onForwardSearch: () => void
}

/** Switches between source, PDF and both, and jumps from the source to the PDF. The children are the PDF's controls. */
export function LatexViewSwitch(props: ViewSwitchProps) {
  const { t } = useLanguage()
  const menu = createLatexSplitLayoutMenu()
  // A signal, as the element doesn't exist until the item has rendered. The menu reads it as its
  // anchor and gets undefined before that.
  const [splitItem, setSplitItem] = createSignal<HTMLElement>()

  // A direction is of use only in split mode, so choosing one also switches to it. In source mode,
  // a click on the vertical entry reports "vertical" and then "split". With this order the parent
  // knows the direction before it shows the split.
  function chooseLayout(layout: SplitLayout) {
    props.onSplitLayoutChange(layout)
    props.onModeChange("split")
  }

  return (
    <div data-component="latex-view-switch">
      <span data-slot="view-caption" aria-hidden="true">
        {t("quorvel.latex.viewMenu")}
      </span>
      <SegmentedControl
        aria-label={t("quorvel.latex.viewMenu")}
        value={props.mode}
        onChange={(mode) => mode && props.onModeChange(mode)}
      >
        <For each={["source", "preview", "split"] as const}>
          {(mode) => (
            <ControlHint value={t(`quorvel.latex.${mode}`)} placement={mode === "split" ? "top" : "bottom"}>
              <SegmentedControlItem
                value={mode}
                aria-label={t(`quorvel.latex.${mode}`)}
                {...(mode === "split" && { ref: setSplitItem, ...menu.hoverHandlers })}
              >
                <Icon name={mode} />
              </SegmentedControlItem>
            </ControlHint>
          )}
        </For>
      </SegmentedControl>
      <LatexSplitLayoutMenu anchor={splitItem()} menu={menu} layout={props.splitLayout} onSelect={chooseLayout} />
      <span role="separator" aria-orientation="vertical" />
      <ControlHint value={t("quorvel.latex.syncToPdfHint")}>
        <Button
          size="compact"
          variant="ghost"
          icon="locate"
          label={t("quorvel.latex.syncToPdf")}
          responsiveLabel
          disabled={props.forwardDisabled}
          onClick={() => props.onForwardSearch()}
        />
      </ControlHint>
      {props.children}
    </div>
  )
}
