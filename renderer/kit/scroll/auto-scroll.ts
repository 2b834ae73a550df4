// Keeps a list at its bottom while work adds to it, until the user shows that they want to read elsewhere.

import { createEffect, createMemo, createSignal, on, onCleanup, untrack } from "solid-js"
import { ownScrollKey } from "#renderer/kit/scroll/keys.ts"
import { createScrollOffset } from "#renderer/kit/scroll/offset.ts"

interface AutoScrollOptions {
  working: () => boolean
  /** Within this distance in pixels, the list counts as scrolled to the bottom. */
  bottomThreshold?: number
  /** "dynamic" lets the browser anchor the view only while following is paused. */
  overflowAnchor?: "dynamic" | "auto" | "none"
  onUserInteracted?: () => void
}

export type AutoScroll = ReturnType<typeof createAutoScroll>

/** Inline previews dispatch it, bubbling, with `{ delta }` for wheel movement that their page did not use. */
export const artifactScrollEvent = "kestrune:artifact-scroll"

/** Content still changes its size for a moment after the work has ended. */
const settleMs = 300
/** By then, unfolded content has its full height. */
const unfoldMs = 1000
/** At most this much of unfolded content is scrolled into view, if it opens below the last line. */
const unfoldedHeight = 200
const unfoldedMargin = 24

export function createAutoScroll(options: AutoScrollOptions) {
  const [scroller, setScroller] = createSignal<HTMLElement>()
  const [content, setContent] = createSignal<HTMLElement>()
  const [userScrolled, setUserScrolled] = createSignal(false)
  const working = createMemo(() => options.working())
  const element = () => untrack(scroller)
  const paused = () => untrack(userScrolled)
  const offset = createScrollOffset(element, scrollToBottom)
  let settling = false
  let unfolding: { line: Element | undefined; height: number } | undefined
  let unfoldingEnd: ReturnType<typeof setTimeout> | undefined
  let lastTop = 0
  let lastHeight = 0

  const active = () => untrack(working) || settling
  const atBottom = (box: Element) => distanceFromBottom(box) < (options.bottomThreshold ?? 10)

  function scrollToBottom() {
    if (active() && !paused()) offset.follow()
  }

  function forceScrollToBottom() {
    setUserScrolled(false)
    offset.force(element()?.scrollHeight ?? 0)
  }

  function pause() {
    const box = element()
    if (!box) return
    if (!canScroll(box)) return void setUserScrolled(false)
    pauseAt(box)
  }

  function pauseAt(box: HTMLElement) {
    if (paused()) return
    lastTop = box.scrollTop
    setUserScrolled(true)
    options.onUserInteracted?.()
  }

  /** Pauses before content is unfolded, because following would push it out of view. */
  function pauseForUnfolding(line?: Element) {
    const box = element()
    if (!box) return
    pauseAt(box)
    unfolding = { line, height: box.scrollHeight }
    clearTimeout(unfoldingEnd)
    unfoldingEnd = setTimeout(() => {
      unfolding = undefined
      if (!canScroll(box)) setUserScrolled(false)
    }, unfoldMs)
  }

  function yieldToGesture() {
    if (unfolding) unfolding.line = undefined
    offset.yieldToGesture()
  }

  function showUnfolded(box: HTMLElement) {
    if (!unfolding?.line) return
    const grown = box.scrollHeight - unfolding.height
    const end = unfolding.line.getBoundingClientRect().bottom + Math.min(grown + unfoldedMargin, unfoldedHeight)
    const hidden = end - box.getBoundingClientRect().bottom
    if (grown > 0 && hidden > 0) offset.force(box.scrollTop + hidden)
  }

  /** Keeps a paused list at its end when the list becomes shorter, such as when a terminal opens below it. */
  function keepEnd(box: HTMLElement, lost: number) {
    if (!paused() || lost <= 0 || distanceFromBottom(box) - lost > 2) return
    offset.force(box.scrollHeight)
    // Otherwise this would count as scrolling down by the user, which resumes following.
    lastTop = box.scrollTop
  }

  function handleResize(box: HTMLElement) {
    const lost = lastHeight - box.clientHeight
    lastHeight = box.clientHeight
    showUnfolded(box)
    keepEnd(box, lost)
    if (canScroll(box)) scrollToBottom()
    else if (!unfolding) setUserScrolled(false)
  }

  function handleScroll() {
    const box = element()
    if (!box) return
    const moved = box.scrollTop - lastTop
    lastTop = box.scrollTop
    // Zooming rounds the offset, and its scroll event comes before the resize event.
    const isResized = box.clientHeight !== lastHeight
    if (!canScroll(box)) return void setUserScrolled(false)
    if (atBottom(box)) {
      // A smooth scroll upwards starts inside the threshold, so only scrolling down or shrinking resumes.
      if (!unfolding && (moved > 0 || (moved < 0 && distanceFromBottom(box) < 1))) setUserScrolled(false)
    } else if (!paused() && (isResized || offset.isOwnScroll(box.scrollTop))) scrollToBottom()
    else pause()
  }

  function handleWheel(event: WheelEvent) {
    const nearest = event.target instanceof Element ? event.target.closest("[data-scrollable]") : null
    if (nearest && nearest !== element() && element()?.contains(nearest)) return
    yieldToGesture()
    if (event.deltaY < 0) pause()
  }

  function handleKey(event: KeyboardEvent) {
    const box = element()
    const key = box && ownScrollKey(box, event)
    if (key) yieldToGesture()
    // Pauses before the first scroll event, or the next jump to the bottom would cancel the key's smooth scroll.
    if (key === "up" || key === "page-up" || key === "home") pause()
  }

  function handleArtifactScroll(event: Event) {
    const box = element()
    const delta: unknown = event instanceof CustomEvent ? event.detail?.delta : undefined
    if (!box || typeof delta !== "number" || !Number.isFinite(delta)) return
    pause()
    if (delta === 0) return
    offset.force(box.scrollTop + delta)
    if (delta > 0 && atBottom(box)) setUserScrolled(false)
  }

  createEffect(() => {
    const box = scroller()
    if (!box) return
    const listeners = new AbortController()
    const passive = { passive: true, signal: listeners.signal }
    box.addEventListener("wheel", handleWheel, passive)
    box.addEventListener("touchmove", yieldToGesture, passive)
    box.addEventListener("keydown", handleKey, passive)
    box.addEventListener(artifactScrollEvent, handleArtifactScroll, passive)
    onCleanup(() => listeners.abort())
  })

  createEffect(() => {
    const box = scroller()
    if (!box) return
    const observer = new ResizeObserver(() => handleResize(box))
    // The end also moves out of view when the list itself becomes shorter, such as above a growing message box.
    for (const watched of [box, content()]) if (watched) observer.observe(watched)
    onCleanup(() => observer.disconnect())
  })

  createEffect(
    on(working, (running) => {
      settling = !running
      if (running) return scrollToBottom()
      const timer = setTimeout(() => (settling = false), settleMs)
      onCleanup(() => clearTimeout(timer))
    })
  )

  onCleanup(() => clearTimeout(unfoldingEnd))

  createEffect(() => {
    const mode = options.overflowAnchor ?? "dynamic"
    scroller()?.style.setProperty("overflow-anchor", mode !== "dynamic" ? mode : userScrolled() ? "auto" : "none")
  })

  return {
    scrollRef: (element: HTMLElement | undefined) => void setScroller(element),
    contentRef: (element: HTMLElement | undefined) => void setContent(element),
    userScrolled,
    /** Call this for every scroll event of the list. */
    handleScroll,
    /** Call this after a click in the content: selecting text pauses following. */
    handleInteraction() {
      if (active() && getSelection()?.toString()) pause()
    },
    pause,
    pauseForUnfolding,
    resume: forceScrollToBottom,
    scrollToBottom,
    forceScrollToBottom,
    beginCorrection: offset.beginCorrection,
    /** Pauses, and scrolls to an offset after a running correction, unless the user scrolls first. */
    navigate(top: () => number | undefined, behavior: ScrollBehavior = "instant") {
      pause()
      offset.navigate(top, behavior)
    }
  }
}

const distanceFromBottom = (box: Element) => box.scrollHeight - box.clientHeight - box.scrollTop
const canScroll = (box: Element) => box.scrollHeight - box.clientHeight > 1
