/*
 * Draws the bar above a preview: the file's name, the page stepper, the zoom and the switch
 * between preview and source. It holds no state of its own. What it shows is read from the pane's
 * controller, and each control calls back into that controller, whose changed state then redraws
 * the bar.
 */
import { Show } from "solid-js"
import { SegmentedControlItemV2, SegmentedControlV2 } from "#renderer/kit/control/segmented-control.tsx"
import { Stepper } from "#renderer/kit/control/stepper.tsx"
import { useI18n } from "#renderer/kit/language/i18n.tsx"
import { getFilename } from "#renderer/kit/path.ts"
import type { ArtifactKind } from "#renderer/review/artifact/kind.ts"
import type { ArtifactPaneController } from "#renderer/review/artifact/pane/artifact-pane-controller.ts"
import { ZoomStepper } from "#renderer/review/artifact/zoom.tsx"

/**
 * The element type admits undefined, so that a pane without a known kind can be looked up as it is
 * and simply isn't found.
 */
const ZOOMABLE = new Set<ArtifactKind | undefined>(["image", "tiff", "word", "presentation", "spreadsheet", "pdf"])

export function PaneHeader(props: { pane: ArtifactPaneController; path: string | undefined; hasSource: boolean }) {
  const { t } = useI18n()
  // A function, not a value read once, so that each use in the markup follows later changes of the
  // state.
  const state = () => props.pane.state
  const canZoom = () => !state().source && !state().error && ZOOMABLE.has(props.pane.kind())
  // Pages count from 0 in the state and from 1 on screen: of 3 pages the last is page 2, shown as
  // "3 / 3", where the next button is disabled.
  const hasPages = () => !state().source && state().pages > 1
  // The outer condition repeats those of the parts, so that no empty header is left when none of
  // them shows.
  return (
    <Show when={props.path || props.hasSource || canZoom() || hasPages()}>
      <header>
        <Show when={props.path}>
          <span data-slot="name" title={props.path}>
            {getFilename(props.path)}
          </span>
        </Show>
        <Show when={hasPages()}>
          <Stepper
            value={`${state().page + 1} / ${state().pages}`}
            lower={{
              icon: "chevron-left",
              label: t("quorvel.artifact.previous"),
              disabled: state().busy || state().page === 0
            }}
            raise={{
              icon: "chevron-right",
              label: t("quorvel.artifact.next"),
              disabled: state().busy || state().page >= state().pages - 1
            }}
            onStep={props.pane.turnPage}
          />
        </Show>
        <Show when={canZoom()}>
          <ZoomStepper percent={state().zoom} disabled={state().busy} onChange={props.pane.zoom} />
        </Show>
        <Show when={props.hasSource}>
          <SegmentedControlV2
            value={state().source ? "source" : "preview"}
            onChange={(mode) => props.pane.showSource(mode === "source")}
          >
            <SegmentedControlItemV2 value="preview">{t("quorvel.artifact.preview")}</SegmentedControlItemV2>
            <SegmentedControlItemV2 value="source">{t("quorvel.artifact.source")}</SegmentedControlItemV2>
          </SegmentedControlV2>
        </Show>
      </header>
    </Show>
  )
}
