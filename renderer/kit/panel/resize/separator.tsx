import { createEffect, createMemo, type JSX, on, splitProps } from "solid-js"
import { createDrag, type Direction, type Press } from "#renderer/kit/panel/resize/drag.ts"
import { valueAfterKey } from "#renderer/kit/panel/resize/keys.ts"
import { flag } from "#renderer/kit/part.ts"

interface ResizeSeparatorProps extends JSX.HTMLAttributes<HTMLDivElement> {
  value: number
  min: number
  max: number
  onValueChange: (value: number) => void
  /** Called once at the end of a drag, and after each key. */
  onValueCommit?: (value: number) => void
  label?: string
  disabled?: boolean
  /** Identifies what is being resized. A change ends a running drag. */
  dragKey?: unknown
  direction?: Direction
  step?: number
  /** For a handle at the end edge, where dragging backwards enlarges the element. */
  reverse?: boolean
}

/** A separator that changes a length by pointer or arrow keys. The caller holds the value. */
export function ResizeSeparator(props: ResizeSeparatorProps) {
  const [, , rest] = splitProps(
    props,
    ["value", "min", "max", "onValueChange", "onValueCommit"],
    ["label", "disabled", "dragKey", "direction", "step", "reverse", "class"]
  )
  const drag = createDrag()
  const direction = () => props.direction ?? "horizontal"
  const sign = () => (props.reverse ? -1 : 1)
  const clamp = (value: number) => Math.max(props.min, Math.min(props.max, value))

  // Memos, because a prop may be recomputed to the same value during a drag.
  const subject = createMemo(() => props.dragKey)
  const settings = createMemo(() => `${props.disabled} ${direction()} ${sign()}`)
  createEffect(on([subject, settings], drag.end, { defer: true }))

  function startDrag(event: Press) {
    if (props.disabled) return
    const start = clamp(props.value)
    drag.start(event, {
      direction: direction(),
      onMove: ({ distance }) => props.onValueChange(clamp(start + distance * sign())),
      onEnd: () => props.onValueCommit?.(clamp(props.value))
    })
  }

  function resizeByKey(event: KeyboardEvent) {
    if (props.disabled) return
    const step = (props.step ?? 16) * sign()
    const wanted = valueAfterKey(event, { direction: direction(), value: clamp(props.value), step })
    if (wanted === undefined) return
    props.onValueChange(clamp(wanted))
    props.onValueCommit?.(clamp(wanted))
  }

  return (
    <div
      role="separator"
      aria-label={props.label}
      {...rest}
      class={`qv-resize-handle ${props.class ?? ""}`.trim()}
      aria-orientation={direction() === "vertical" ? "horizontal" : "vertical"}
      aria-valuemin={props.min}
      aria-valuemax={props.max}
      aria-valuenow={clamp(props.value)}
      aria-disabled={props.disabled || undefined}
      tabIndex={props.disabled ? -1 : 0}
      data-direction={direction()}
      data-resizing={flag(drag.dragging())}
      on:pointerdown={startDrag}
      on:keydown={resizeByKey}
    />
  )
}
