import { type JSX, splitProps } from "solid-js"
import { createDrag, type Direction, type Press, readingSign } from "#renderer/kit/panel/resize/drag.ts"
import { flag } from "#renderer/kit/part.ts"

export interface ResizeHandleProps extends Omit<JSX.HTMLAttributes<HTMLDivElement>, "onResize"> {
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

/** A handle on the edge of a positioned panel, which resizes the panel and can collapse it. */
export function ResizeHandle(props: ResizeHandleProps) {
  const [, , rest] = splitProps(
    props,
    ["direction", "edge", "size", "min", "max", "onResize"],
    ["collapseThreshold", "onCollapseChange", "onCollapse"]
  )
  const drag = createDrag()
  const edge = () => props.edge ?? (props.direction === "vertical" ? "start" : "end")

  function startDrag(event: Press) {
    const { direction, size, min, max, collapseThreshold = 0, onResize, onCollapse, onCollapseChange } = { ...props }
    const sign = (edge() === "end" ? 1 : -1) * readingSign(event.currentTarget, direction)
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

  return (
    <div
      {...rest}
      data-component="resize-handle"
      data-direction={props.direction}
      data-edge={edge()}
      data-resizing={flag(drag.dragging())}
      on:pointerdown={startDrag}
    />
  )
}
