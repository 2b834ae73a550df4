/*
 * Renders a scroll area with its own thumb. The view handles keys and passes events on, while
 * `createThumb` holds the thumb's signals and derives them from the viewport's size and offset.
 * Keys, wheel and dragging all move the viewport itself. The resulting scroll event then measures
 * the thumb again, so a drag never positions the thumb directly. The functions at the end convert
 * between scroll offsets and thumb positions.
 */
import { createEffect, createSignal, type JSX, onCleanup, onMount, Show, splitProps } from "solid-js"
import { Portal } from "solid-js/web"
import { useI18n } from "#renderer/kit/language/i18n.tsx"
import { canScrollKey, ownScrollKey, type ScrollKey } from "#renderer/kit/scroll/keys.ts"
import "./scroll-view.css"

/**
 * The function form is called inside effects and JSX, so an element held in a signal may arrive or
 * change later.
 */
type ElementSource = HTMLElement | (() => HTMLElement | undefined) | undefined

interface ScrollViewProps extends Omit<JSX.HTMLAttributes<HTMLDivElement>, "onScroll" | "onWheel" | "onKeyDown"> {
  viewportRef?: (viewport: HTMLDivElement) => void
  /** "scroll" shows the thumb only while the content scrolls. */
  thumbVisibility?: "hover" | "scroll"
  /** Contains the thumb instead of the view, and determines the height of the track. */
  thumbContainer?: ElementSource
  /**
   * Hovering this element shows the thumb. Without it, that is the view's outer element, or
   * nothing if there is a `thumbContainer`.
   */
  thumbHoverTarget?: ElementSource
  onScroll?: JSX.EventHandler<HTMLDivElement, Event>
  onWheel?: JSX.EventHandler<HTMLDivElement, WheelEvent>
  onKeyDown?: JSX.EventHandler<HTMLDivElement, KeyboardEvent>
}

const scrollingEndsAfterMs = 800
const lineStep = 40
/**
 * A fifth of the old page stays visible for orientation: a viewport of 250 pixels moves by 200.
 */
const pageShare = 0.8

const keyDistances: Record<ScrollKey, (viewport: Element) => number> = {
  "page-down": ({ clientHeight }) => pageShare * clientHeight,
  "page-up": ({ clientHeight }) => -pageShare * clientHeight,
  // This is further than needed, but the browser stops at the first or last offset.
  home: ({ scrollHeight }) => -scrollHeight,
  end: ({ scrollHeight }) => scrollHeight,
  up: () => -lineStep,
  down: () => lineStep
}

/** A vertical scroll area whose thumb floats over the content. Event handlers are attached to the viewport. */
export function ScrollView(props: ScrollViewProps) {
  // Whatever is not named here, such as `style`, goes to the outer element. The listed handlers go
  // to the viewport.
  const [own, thumbProps, handlers, rest] = splitProps(
    props,
    ["class", "aria-label", "children", "viewportRef", "onScroll", "onWheel", "onKeyDown"],
    ["thumbVisibility", "thumbContainer", "thumbHoverTarget"],
    ["onTouchStart", "onTouchMove", "onTouchEnd", "onTouchCancel", "onPointerDown", "onClick"]
  )
  const { t } = useI18n()
  let viewport!: HTMLDivElement
  onMount(() => own.viewportRef?.(viewport))
  const thumb = createThumb(() => viewport, thumbProps)

  function scrollByKey(event: KeyboardEvent) {
    // If the default is prevented, a tree, a tab list or a nested view has already used the key.
    const key = event.defaultPrevented ? undefined : ownScrollKey(viewport, event)
    // Solid also passes on keys from portals, such as a menu that was opened from the content.
    if (!key || !event.composedPath().includes(viewport)) return
    // A nested view that is at its end leaves the key to the view around it.
    if (!canScrollKey(viewport, key) && viewport.parentElement?.closest("[data-scrollable]")) return
    // This stops the browser's own scrolling and also tells the views around this one that the key
    // is used.
    event.preventDefault()
    viewport.scrollBy({ top: keyDistances[key](viewport), behavior: "smooth" })
  }

  // A component, because it is rendered either in the view or through a portal. `on:` attaches the
  // listener to the element itself, while Solid would handle `onPointerDown` at the document, too
  // late for `stopPropagation` to keep the press from the elements between.
  const Thumb = () => (
    <div
      class="scroll-view__thumb"
      data-visible={thumb.visible()}
      data-dragging={thumb.dragging()}
      style={{
        "z-index": 100,
        height: `${thumb.geometry()?.height}px`,
        transform: `translateY(${thumb.geometry()?.top}px)`
      }}
      on:pointerdown={thumb.startDrag}
    />
  )

  return (
    <div {...rest} class={`scroll-view ${own.class ?? ""}`.trim()}>
      <div
        {...handlers}
        ref={viewport}
        class="scroll-view__viewport"
        data-scrollable
        tabIndex={0}
        role="region"
        aria-label={own["aria-label"] ?? t("ui.scrollView.ariaLabel")}
        onScroll={(event) => {
          thumb.handleScroll()
          own.onScroll?.(event)
        }}
        on:wheel={{
          passive: true,
          // The wheel shows the thumb even at the end of the content, where no scroll event
          // follows.
          handleEvent(event) {
            thumb.showWhileScrolling()
            own.onWheel?.(event)
          }
        }}
        onKeyDown={(event) => {
          // This runs first, so the caller's handler can tell from `defaultPrevented` whether the
          // view has used the key.
          scrollByKey(event)
          own.onKeyDown?.(event)
        }}
      >
        {own.children}
      </div>
      <Show when={thumb.geometry()}>
        <Show when={thumb.container()} fallback={<Thumb />}>
          {(container) => (
            <Portal mount={container()}>
              <Thumb />
            </Portal>
          )}
        </Show>
      </Show>
    </div>
  )
}

function createThumb(
  viewport: () => HTMLElement,
  props: Pick<ScrollViewProps, "thumbVisibility" | "thumbContainer" | "thumbHoverTarget">
) {
  // While this is undefined, the content fits and no thumb is rendered.
  const [geometry, setGeometry] = createSignal<ReturnType<typeof thumbGeometry>>()
  const [hovered, setHovered] = createSignal(false)
  const [scrolling, setScrolling] = createSignal(false)
  const [dragging, setDragging] = createSignal(false)
  const container = () => resolveElement(props.thumbContainer)
  const measure = () => setGeometry(thumbGeometry(viewport(), container()?.clientHeight))

  // The viewport keeps its size when its content grows, so its first child is observed as well.
  // The effect runs again when the container changes.
  createEffect(() => {
    const sizeObserver = new ResizeObserver(measure)
    const watch = () => {
      sizeObserver.disconnect()
      for (const element of [viewport(), viewport().firstElementChild, container()])
        if (element) sizeObserver.observe(element)
    }
    // The content may be replaced, such as a loader by its list.
    const contentObserver = new MutationObserver(watch)
    // A newly observed element reports its size once, so replaced content is measured without a
    // further call.
    contentObserver.observe(viewport(), { childList: true })
    watch()
    measure()
    onCleanup(() => [sizeObserver, contentObserver].forEach((observer) => observer.disconnect()))
  })

  createEffect(() => {
    // The viewport's parent also contains the thumb, so moving the pointer from the content onto
    // the thumb still counts as hovering.
    const target = resolveElement(props.thumbHoverTarget) ?? (container() ? undefined : viewport().parentElement)
    const listeners = new AbortController()
    // The controller serves as the listener options, because it has a `signal` property.
    target?.addEventListener("pointerenter", () => setHovered(true), listeners)
    target?.addEventListener("pointerleave", () => setHovered(false), listeners)
    onCleanup(() => {
      listeners.abort()
      // The old target can no longer report that the pointer left, so the state would stay true.
      setHovered(false)
    })
  })

  let scrollEndTimer: number | undefined
  onCleanup(() => clearTimeout(scrollEndTimer))
  // Each call restarts the wait: after scroll events at 0 and 500 ms, the state ends at 1300 ms.
  function showWhileScrolling() {
    setScrolling(true)
    clearTimeout(scrollEndTimer)
    scrollEndTimer = setTimeout(() => setScrolling(false), scrollingEndsAfterMs)
  }

  function startDrag(press: PointerEvent & { currentTarget: HTMLElement }) {
    press.preventDefault()
    press.stopPropagation()
    // Kept in a variable because `currentTarget` is reset once the event has been dispatched.
    const thumb = press.currentTarget
    const track = container() ?? viewport()
    // Keeps the grabbed point under the pointer. Otherwise the thumb's top edge would jump to it
    // on the first move.
    const grabOffset = press.clientY - thumb.getBoundingClientRect().top
    const listeners = new AbortController()
    const scrollToPointer = (move: PointerEvent) => {
      viewport().scrollTop = scrollTopFromThumbPointer({
        pointer: move.clientY,
        viewportTop: track.getBoundingClientRect().top,
        grabOffset,
        clientHeight: track.clientHeight,
        scrollClientHeight: viewport().clientHeight,
        scrollHeight: viewport().scrollHeight,
        thumbHeight: geometry()?.height ?? 0
      })
    }
    const end = () => {
      listeners.abort()
      setDragging(false)
    }
    setDragging(true)
    // With the capture, moves still reach the thumb when the pointer is beside the track or
    // outside the view.
    thumb.setPointerCapture(press.pointerId)
    thumb.addEventListener("pointermove", scrollToPointer, listeners)
    // This event follows release and cancellation, and reaches the document even if the thumb was removed.
    document.addEventListener("lostpointercapture", end, listeners)
  }

  return {
    geometry,
    container,
    dragging,
    // Dragging and scrolling count in both modes, hovering only if the mode is not "scroll".
    visible: () => dragging() || scrolling() || (props.thumbVisibility !== "scroll" && hovered()),
    showWhileScrolling,
    startDrag,
    handleScroll() {
      measure()
      showWhileScrolling()
    }
  }
}

const resolveElement = (source: ElementSource) => (typeof source === "function" ? source() : source)

const trackPadding = 8
/**
 * Keeps the thumb large enough to grab: at 250 of 10000 pixels, its share of the track would be
 * only 5.85.
 */
const minimumThumbHeight = 32

type Viewport = Pick<Element, "scrollTop" | "scrollHeight" | "clientHeight">

/** Returns the height and the position of the thumb in pixels, or undefined if the content fits. */
function thumbGeometry({ scrollTop, scrollHeight, clientHeight }: Viewport, containerHeight = 0) {
  if (scrollHeight <= clientHeight) return
  const track = (containerHeight || clientHeight) - 2 * trackPadding
  const height = Math.max((clientHeight / scrollHeight) * track, minimumThumbHeight)
  const travel = track - height
  // At offset 375 of 750, with a track of 234 and a thumb of 58.5, the top is 8 + 0.5 × 175.5 =
  // 95.75. Clamping keeps the thumb on the track when the content is scrolled elastically past its
  // ends.
  return { height, top: trackPadding + clampOffset((scrollTop / (scrollHeight - clientHeight)) * travel, travel) }
}

/**
 * The inverse of `thumbGeometry`: converts a pointer position in the window to a scroll offset.
 */
function scrollTopFromThumbPointer(drag: {
  pointer: number
  viewportTop: number
  grabOffset: number
  /** The height of the track's element. */
  clientHeight: number
  /** The height of the viewport, if that is another element. */
  scrollClientHeight?: number
  scrollHeight: number
  thumbHeight: number
}) {
  const travel = drag.clientHeight - 2 * trackPadding - drag.thumbHeight
  // The thumb fills the track, and the division below would fail or change sign.
  if (travel <= 0) return 0
  const offset = clampOffset(drag.pointer - drag.viewportTop - trackPadding - drag.grabOffset, travel)
  // With a travel of 175.5 and 750 pixels to scroll, an offset of 87.75 gives 375.
  return (offset / travel) * Math.max(0, drag.scrollHeight - (drag.scrollClientHeight ?? drag.clientHeight))
}

/**
 * A negative travel, from a track shorter than the minimum thumb, gives 0.
 */
const clampOffset = (offset: number, travel: number) => Math.max(0, Math.min(offset, travel))
