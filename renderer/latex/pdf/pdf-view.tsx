// The compiled PDF beside its source.

import { onMount, Show } from "solid-js"
import type { PdfBox } from "#common/latex/records.ts"
import { PdfScroller } from "#renderer/content/pdf/pages.tsx"
import { createDelayedPending, LoadingStatus } from "#renderer/kit/display/loader.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { createPdfView, type LatexPdfViewProps } from "#renderer/latex/pdf/pdf-controller.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./pdf-view.css"

/** In PDF units. Used for boxes without a size. */
const MIN_MARK_SIZE = { width: 40, height: 12 }
/** How far a mark extends beyond its text on each side, in pixels. */
const MARK_MARGIN = { x: 4, y: 3 }

/**
 * Connects the controller to the page: wheel, double click and Enter go to `view`, and its state
 * decides between pages, loading status and failure message.
 */
export function LatexPdfView(props: LatexPdfViewProps) {
  const { t } = useLanguage()
  const view = createPdfView(props)
  const isSlow = createDelayedPending(view.isOpening)
  let root!: HTMLDivElement

  // Zooming from outside has no pointer, so the middle of the view serves as the fixed point.
  function change(percent: number) {
    const { left, top, width, height } = root.getBoundingClientRect()
    view.zoomAt({ clientX: left + width / 2, clientY: top + height / 2 }, percent)
  }
  // Registered after mounting, because `change` measures `root`, which has no element before.
  onMount(() => props.registerZoom?.({ percent: view.percent, change }))

  // The wheel listener is not passive, since `zoomByWheel` must be able to stop the browser's own
  // zoom. On failure the scroller is hidden but stays mounted. `keyed` builds a new mark for each
  // new target, so its animation starts afresh.
  return (
    <div ref={root} data-component="latex-pdf" on:wheel={{ handleEvent: view.zoomByWheel, passive: false }}>
      <PdfScroller
        column={view.column}
        role="region"
        aria-label={props.label ?? t("quorvel.latex.preview")}
        title={props.onReverseSearch && t("quorvel.latex.syncHint")}
        hidden={view.hasFailed()}
        onDblClick={(event) => view.searchSource(view.column.pointAt(event))}
        onKeyDown={(event) => event.key === "Enter" && view.searchSource(view.column.pointInView())}
        overlay={(page) => (
          <Show when={view.markOn(page)} keyed>
            {(box) => (
              <div data-slot="mark" style={placeMark(box, view.column.scaleOf(page))} onAnimationEnd={view.clearMark} />
            )}
          </Show>
        )}
      />
      <Show when={isSlow()}>
        <LoadingStatus>{t("common.loading")}</LoadingStatus>
      </Show>
      <Show when={view.hasFailed()}>
        <p data-slot="failure" role="alert">
          <Icon name="circle-alert" />
          {props.failedMessage ?? t("quorvel.latex.pdfFailed")}
        </p>
      </Show>
    </div>
  )
}

/**
 * `y` is the lower edge of the box, so its height is subtracted to find the top. At scale 1, a box
 * at x 72, y 122 of 80 by 40 gets left 68, top 79, width 88 and height 46. A box without a size is
 * drawn as 40 by 12 units plus margins.
 */
const placeMark = ({ x, y, width, height }: PdfBox, scale: number) => ({
  left: `${x * scale - MARK_MARGIN.x}px`,
  top: `${(y - (height || MIN_MARK_SIZE.height)) * scale - MARK_MARGIN.y}px`,
  width: `${Math.max(width, MIN_MARK_SIZE.width) * scale + 2 * MARK_MARGIN.x}px`,
  height: `${Math.max(height, MIN_MARK_SIZE.height) * scale + 2 * MARK_MARGIN.y}px`
})
