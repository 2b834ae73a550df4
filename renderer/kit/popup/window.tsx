/*
 * Renders a dialog in a portal that can be dragged by its header or moved with the arrow keys. The
 * window exists only while `open` is true, so each opening starts without a position of its own
 * and the stylesheet places it. Dragging, keys and size changes all go through `moveTo`, which
 * keeps the window within the page. The close button and Escape share `close`, which asks the
 * owner to close and then returns the focus.
 */
import { createSignal, createUniqueId, type JSX, onCleanup, onMount, type ParentProps, Show } from "solid-js"
import { Portal } from "solid-js/web"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { rememberOpener } from "#renderer/kit/dialog/opener.ts"
import { isComposing } from "#renderer/kit/keyboard.ts"
import { createDrag, type Press } from "#renderer/kit/panel/resize/drag.ts"
import { arrowSign } from "#renderer/kit/panel/resize/keys.ts"
import { flag } from "#renderer/kit/part.ts"
import { Tooltip } from "#renderer/kit/popup/tooltip.tsx"
import "./window.css"

interface FloatingWindowProps extends ParentProps {
  open: boolean
  onOpenChange: (open: boolean) => void
  /** The height follows the content. */
  fitContent?: boolean
  title: JSX.Element
  closeLabel: string
  moveLabel: string
  /**
   * Both the tooltip and the accessible name of the maximize button, which appears only if
   * `onMaximize` is given.
   */
  maximizeLabel?: string
  onMaximize?: (() => void) | undefined
}

const margin = 8
/**
 * Pixels for each press of an arrow key.
 */
const keyStep = 16

/** A movable window above the page, which stays usable behind it. */
export const FloatingWindow = (props: FloatingWindowProps) => (
  <Show when={props.open}>
    <Portal>
      <OpenWindow {...props} />
    </Portal>
  </Show>
)

function OpenWindow(props: FloatingWindowProps) {
  const titleId = createUniqueId()
  // Undefined until the window is first moved.
  const [position, setPosition] = createSignal<{ left: number; top: number }>()
  const drag = createDrag()
  const returnFocus = rememberOpener()
  let frame!: HTMLElement

  function moveTo(left: number, top: number) {
    // With a page 1000 wide and a window 400 wide, room is 600, so left stays between 8 and 592.
    // If the window is larger than the page, the outer `Math.max` wins and its top left corner
    // stays in view.
    const clampToWindow = (at: number, room: number) => Math.max(margin, Math.min(at, room - margin))
    setPosition({
      left: clampToWindow(left, innerWidth - frame.offsetWidth),
      top: clampToWindow(top, innerHeight - frame.offsetHeight)
    })
  }

  function startMove(event: Press) {
    // The offsets are read once, because `x` and `y` count from the press and not from the
    // previous move.
    const { offsetLeft, offsetTop } = frame
    // Lets the arrow keys continue where the drag ends.
    event.currentTarget.focus()
    drag.start(event, { direction: "free", onMove: ({ x, y }) => moveTo(offsetLeft + x, offsetTop + y) })
  }

  function moveByKey(event: KeyboardEvent) {
    const x = arrowSign(event.key, "horizontal") ?? 0
    const y = arrowSign(event.key, "vertical") ?? 0
    // Other keys keep their usual effect; only arrow keys are prevented from scrolling the page.
    if (!x && !y) return
    event.preventDefault()
    moveTo(frame.offsetLeft + x * keyStep, frame.offsetTop + y * keyStep)
  }

  function close() {
    props.onOpenChange(false)
    returnFocus()
  }

  function closeOnEscape(event: KeyboardEvent) {
    // Leaves Escape to a control inside that has already used it, or to an input method that is
    // composing text.
    if (event.key !== "Escape" || event.defaultPrevented || isComposing(event)) return
    event.preventDefault()
    close()
  }

  onMount(() => {
    // Does nothing before the first move, so the stylesheet's placement isn't replaced by a fixed
    // one.
    const keepInView = () => position() && moveTo(frame.offsetLeft, frame.offsetTop)
    const observer = new ResizeObserver(keepInView)
    // The frame grows with its content, and the root element changes with the page. Either can
    // push an edge of the window out of view.
    for (const element of [frame, document.documentElement]) observer.observe(element)
    onCleanup(() => observer.disconnect())
  })

  return (
    <section
      ref={frame}
      class="qv-floating-window"
      role="dialog"
      aria-labelledby={titleId}
      data-fit={flag(props.fitContent)}
      style={position() && { inset: `${position()?.top}px auto auto ${position()?.left}px` }}
      on:keydown={closeOnEscape}
    >
      <header class="qv-floating-window-header">
        <div
          class="qv-floating-window-handle"
          role="group"
          tabIndex={0}
          aria-label={props.moveLabel}
          on:pointerdown={startMove}
          on:keydown={moveByKey}
        >
          <h2 id={titleId}>{props.title}</h2>
        </div>
        <Show when={props.onMaximize}>
          <Tooltip value={props.maximizeLabel}>
            <IconButton
              icon="maximize"
              variant="ghost"
              aria-label={props.maximizeLabel}
              onClick={() => props.onMaximize?.()}
            />
          </Tooltip>
        </Show>
        <IconButton icon="close" variant="ghost" aria-label={props.closeLabel} onClick={close} />
      </header>
      <div class="qv-floating-window-body">{props.children}</div>
    </section>
  )
}
