import { type JSX, splitProps } from "solid-js"
import { createDrag, type Direction, type Press, readingSign } from "#renderer/kit/panel/resize/drag.ts"
import { valueAfterKey } from "#renderer/kit/panel/resize/keys.ts"
import { flag } from "#renderer/kit/part.ts"

const KEY_STEP = 16
const LARGE_KEY_STEP = 40

export interface ResizeHandleProps extends Omit<JSX.HTMLAttributes<HTMLDivElement>, "onResize"> {
  /** The accessible name. */
  label: string
  direction: Direction
  edge?: "start" | "end"
  size: number
  min: number
  max: number
  onResize: (size: number) => void
  /** If dragged below this size, the panel counts as collapsed. */
  collapseThreshold?: number
  onCollapseChange?: (collapsed: boolean) => void
  /** Called if the panel is collapsed when the drag ends. */
  onCollapse?: () => void
}

/** A handle on the edge of a positioned panel, which resizes the panel by pointer or keys. A drag can collapse it. */
export function ResizeHandle(props: ResizeHandleProps) {
  const [, , rest] = splitProps(
    props,
    ["label", "direction", "edge", "size", "min", "max", "onResize"],
    ["collapseThreshold", "onCollapseChange", "onCollapse"]
  )
  const drag = createDrag()
  const edge = () => props.edge ?? (props.direction === "vertical" ? "start" : "end")
  /** Returns 1 if the panel grows to the right or downwards, otherwise −1. */
  const growthSign = (handle: HTMLElement) => (edge() === "end" ? 1 : -1) * readingSign(handle, props.direction)

  function startDrag(event: Press) {
    const { direction, size, min, max, collapseThreshold = 0, onResize, onCollapse, onCollapseChange } = { ...props }
    const sign = growthSign(event.currentTarget)
    let collapsed = false
    drag.start(event, {
      direction,
      onMove({ distance }) {
        const wanted = size + distance * sign
        const isBelow = collapseThreshold > 0 && wanted < collapseThreshold
        if (isBelow !== collapsed) onCollapseChange?.(isBelow)
        collapsed = isBelow
        onResize(Math.min(max, Math.max(min, wanted)))
      },
      onEnd: () => (collapsed ? onCollapse?.() : onCollapseChange?.(false))
    })
  }

  function resizeByKey(event: KeyboardEvent & { currentTarget: HTMLElement }) {
    const { size, min, max, direction } = props
    const step = (event.shiftKey ? LARGE_KEY_STEP : KEY_STEP) * growthSign(event.currentTarget)
    const wanted = valueAfterKey(event, { direction, value: size, step, ends: [min, max] })
    if (wanted !== undefined) props.onResize(Math.min(max, Math.max(min, wanted)))
  }

  return (
    <div
      {...rest}
      role="separator"
      tabIndex={0}
      aria-label={props.label}
      aria-orientation={props.direction === "vertical" ? "horizontal" : "vertical"}
      aria-valuemin={props.min}
      aria-valuemax={props.max}
      aria-valuenow={props.size}
      data-component="resize-handle"
      data-direction={props.direction}
      data-edge={edge()}
      data-resizing={flag(drag.dragging())}
      on:pointerdown={startDrag}
      on:keydown={resizeByKey}
    />
  )
}
