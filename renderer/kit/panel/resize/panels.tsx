/*
 * Shares an area between two panes by `flex-grow`, and lets a separator change the shares by
 * pointer or keys. The component stores no ratio: both ways compute a wanted one, clamp it and
 * report it through `onRatioChange`, and the panes move only when the caller passes it back as
 * `ratio`. The direction decides which axis of a drag and which arrows count.
 */
import { children, createEffect, createSignal, type JSX, onCleanup, Show, splitProps } from "solid-js"
import { createDrag, type Direction, type Press, readingSign } from "#renderer/kit/panel/resize/drag.ts"
import { valueAfterKey } from "#renderer/kit/panel/resize/keys.ts"
import { flag } from "#renderer/kit/part.ts"

interface ResizablePanelsProps extends JSX.HTMLAttributes<HTMLDivElement> {
  mode: "split" | "first" | "second"
  /** The first pane's share of the area. */
  ratio: number
  onRatioChange: (ratio: number) => void
  /** If absent, the width of `responsiveElement` decides. */
  direction?: Direction | undefined
  responsiveElement?: Element | undefined
  /** The separator's accessible name. */
  label: string
}

/**
 * Holds for both panes, so the ratio stays between 0.2 and 0.8.
 */
const minimumRatio = 0.2
const stackedUpToWidth = 850

/** Two panes with a separator between them. A hidden pane stays mounted, with its caret and scroll position. */
export function ResizablePanels(props: ResizablePanelsProps) {
  const [, rest] = splitProps(props, [
    "mode",
    "ratio",
    "onRatioChange",
    "direction",
    "responsiveElement",
    "label",
    "children"
  ])
  // Resolves the children once for both slots. Reading `props.children` in each slot would create
  // every pane twice.
  const panes = children(() => props.children)
  const [isNarrow, setNarrow] = createSignal(false)
  const direction = () => props.direction ?? (isNarrow() ? "vertical" : "horizontal")
  const ratio = () => clamp(props.ratio)
  const drag = createDrag()
  let container!: HTMLDivElement

  // Runs again when `responsiveElement` changes, after disconnecting the old observer. Observing
  // also reports the initial size. The limit is inclusive: 850 pixels stack the panes, 851 don't.
  createEffect(() => {
    const measured = props.responsiveElement ?? container
    const observer = new ResizeObserver(() => setNarrow(measured.clientWidth <= stackedUpToWidth))
    observer.observe(measured)
    onCleanup(() => observer.disconnect())
  })

  // The ratio and length are taken at the press, because `distance` counts from there. In a width
  // of 1000, a drag by 100 from 0.5 gives 0.5 + 100 / 1000 = 0.6.
  function startDrag(event: Press) {
    const start = ratio()
    const length = direction() === "vertical" ? container.clientHeight : container.clientWidth
    const sign = readingSign(container, direction())
    drag.start(event, {
      direction: direction(),
      onMove: ({ distance }) => props.onRatioChange(clamp(start + (distance * sign) / length))
    })
  }

  // Home and End ask for 0 and 1, which the clamp turns into 0.2 and 0.8. In a right-to-left
  // layout the step is negative, so the separator still follows the arrow.
  function resizeByKey(event: KeyboardEvent) {
    const step = (event.shiftKey ? 0.1 : 0.02) * readingSign(container, direction())
    const wanted = valueAfterKey(event, { direction: direction(), value: ratio(), step, ends: [0, 1] })
    if (wanted !== undefined) props.onRatioChange(clamp(wanted))
  }

  // A pane on its own needs 1, because a total `flex-grow` below 1 fills only that part of the
  // free space. In a split the two values add up to 1.
  const paneStyle = (value: number) => ({ "flex-grow": props.mode === "split" ? value : 1 })
  return (
    <div {...rest} ref={container} data-component="resizable-panels" data-direction={direction()}>
      <div data-slot="resizable-pane" hidden={props.mode === "second"} style={paneStyle(ratio())}>
        {panes.toArray()[0]}
      </div>
      <Show when={props.mode === "split"}>
        <div
          class="qv-resize-handle"
          role="separator"
          tabIndex={0}
          aria-label={props.label}
          aria-orientation={direction() === "vertical" ? "horizontal" : "vertical"}
          aria-valuemin={100 * minimumRatio}
          aria-valuemax={100 * (1 - minimumRatio)}
          aria-valuenow={Math.round(100 * ratio())}
          data-direction={direction()}
          data-resizing={flag(drag.dragging())}
          on:pointerdown={startDrag}
          on:keydown={resizeByKey}
        />
      </Show>
      <div data-slot="resizable-pane" hidden={props.mode === "first"} style={paneStyle(1 - ratio())}>
        {panes.toArray()[1]}
      </div>
    </div>
  )
}

const clamp = (ratio: number) => Math.max(minimumRatio, Math.min(1 - minimumRatio, ratio))
