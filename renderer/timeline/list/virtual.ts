// The virtual list: decides which rows are rendered, and where. When history is added or a row changes its height, the
// new positions are written together with the scroll offset that keeps the visible rows in place, so no frame shows a
// jump.

import { defaultRangeExtractor, observeElementRect, Virtualizer } from "@tanstack/solid-virtual"
import { type Accessor, createComputed, createSignal, on, onCleanup, untrack } from "solid-js"
import type { AutoScroll } from "#renderer/kit/scroll/auto-scroll.ts"
import { observeElementOffsetReconnectAware } from "#renderer/timeline/list/offset.ts"
import { followSelectedRows, type SelectedRows } from "#renderer/timeline/list/selection.ts"
import { createFrameTask } from "#renderer/timeline/scroll/frame-task.ts"

interface PlacedRow {
  index: number
  /** Distance from the top of the container. */
  top: number
  size: number
  isMeasured: boolean
}

export type VirtualRows = ReturnType<typeof createVirtualRows>

const renderOverscan = 6
const headerHeight = 48
const padding = { start: 8, end: 24 }

/**
 * Doesn't use the library's Solid adapter, which renders a changed list at the old offset and so unmounts the visible
 * rows.
 */
export function createVirtualRows(input: {
  keys: Accessor<readonly string[]>
  estimateSize: (key: string) => number
  autoScroll: AutoScroll
  onResize: () => void
}) {
  const { autoScroll } = input
  const [positions, setPositions] = createSignal<ReadonlyMap<string, PlacedRow>>(new Map())
  let elements: { root: HTMLElement; container: HTMLElement } | undefined
  let indexes = new Map<string, number>()
  let selectedRows: SelectedRows
  /**
   * The part of a scroll correction that is postponed, since writing the offset would end a smooth scroll. Rows are
   * shifted instead.
   */
  let postponedShift = 0
  let containerHeight = 0
  let isScrolling = false
  let isUpdating = false

  const optionsFor = (
    keys: readonly string[]
  ): ConstructorParameters<typeof Virtualizer<HTMLElement, HTMLElement>>[0] => ({
    count: keys.length,
    getItemKey: (index) => keys[index]!,
    estimateSize: (index) => untrack(() => input.estimateSize(keys[index]!)),
    getScrollElement: () => elements?.root ?? null,
    scrollMargin: headerHeight,
    paddingStart: padding.start,
    paddingEnd: padding.end,
    overscan: renderOverscan,
    // The last row is always rendered, so that a streaming answer keeps its height while the user reads elsewhere.
    rangeExtractor: (range) =>
      [...new Set([...defaultRangeExtractor(range), ...selectedIndexes(), range.count - 1])].sort((a, b) => a - b),
    observeElementRect,
    observeElementOffset: (virtualizer, report) =>
      observeElementOffsetReconnectAware(virtualizer, (_, scrolling) => {
        isScrolling = scrolling
        updateRows(() => report((elements?.root.scrollTop ?? 0) + postponedShift, scrolling))
      }),
    // Only the auto-scroll writes the offset.
    scrollToFn: () => {},
    // Waits for the next frame: resizing the container inside a ResizeObserver would cause a "loop" error in other
    // observers.
    onChange: () => isUpdating || positionTask.schedule()
  })
  const positionTask = createFrameTask(updateRows)
  const virtualizer = new Virtualizer(optionsFor([]))
  virtualizer.shouldAdjustScrollPositionOnItemSizeChange = () => false

  function selectedIndexes() {
    const ends = (selectedRows ?? []).flatMap((key) => indexes.get(key) ?? [])
    const first = Math.min(...ends)
    return ends.length < 2 ? [] : Array.from({ length: Math.max(...ends) - first + 1 }, (_, index) => first + index)
  }

  function updateRows(change?: () => void) {
    isUpdating = true
    try {
      change?.()
      if (elements) untrack(() => positionRows(elements!))
    } finally {
      isUpdating = false
    }
  }

  function positionRows({ root, container }: NonNullable<typeof elements>) {
    const total = virtualizer.getTotalSize()
    const top = root.scrollTop
    const isFollowing = !autoScroll.userScrolled()
    const drift = isFollowing ? 0 : anchorDrift(top, top + root.clientHeight)
    const isFarFromTop = top > root.clientHeight + Math.abs(drift)
    postponedShift = isScrolling && isFarFromTop ? drift : 0

    if (containerHeight !== total - postponedShift) {
      containerHeight = total - postponedShift
      container.style.height = `${containerHeight}px`
      if (isFollowing) autoScroll.scrollToBottom()
      input.onResize()
    }
    if (drift !== postponedShift) {
      const correction = autoScroll.beginCorrection()
      correction.scrollBy(top + drift - root.scrollTop)
      correction.end()
    }
    virtualizer.scrollOffset = root.scrollTop + postponedShift
    const rows = virtualizer.getVirtualItems().map(({ key, index, start, size }) => {
      const isMeasured = virtualizer.itemSizeCache.has(key)
      return [String(key), { index, top: start - headerHeight - postponedShift, size, isMeasured }] as const
    })
    setPositions(new Map(rows))
  }

  /** How far the first visible row would move. Measured rows come first, as the user hasn't seen the others yet. */
  function anchorDrift(from: number, to: number) {
    const inView = [...positions()].filter(
      ([key, row]) => indexes.has(key) && row.top + row.size > from + 1 && row.top < to
    )
    const anchor = inView.find(([, row]) => row.isMeasured) ?? inView[0]
    if (!anchor) return postponedShift
    const [key, { top }] = anchor
    return topOf(key)! - top
  }

  function topOf(key: string) {
    const start = virtualizer.measurementsCache[indexes.get(key) ?? -1]?.start
    return start === undefined ? undefined : start - headerHeight
  }

  const unmeasured = new Set<HTMLElement>()
  /** Measures all rows that were mounted together in one layout, before they are painted. */
  function measure(element: HTMLElement) {
    if (unmeasured.add(element).size > 1) return
    queueMicrotask(() => {
      const rows = [...unmeasured].filter((row) => row.isConnected)
      unmeasured.clear()
      updateRows(() => {
        // `null` makes the library forget the elements that have been removed.
        virtualizer.measureElement(null)
        for (const row of rows) {
          virtualizer.measureElement(row)
          virtualizer.resizeItem(virtualizer.indexFromElement(row), row.offsetHeight)
        }
      })
    })
  }

  createComputed(
    on(input.keys, (keys) =>
      updateRows(() => {
        indexes = new Map(keys.map((key, index) => [key, index]))
        virtualizer.setOptions(optionsFor(keys))
      })
    )
  )
  onCleanup(virtualizer._didMount())
  onCleanup(() => (elements = undefined))

  return {
    positions,
    measure,
    mount(root: HTMLElement, container: HTMLElement) {
      elements = { root, container }
      followSelectedRows(container, (rows) => {
        selectedRows = rows
        updateRows(() => virtualizer.setOptions(optionsFor(untrack(input.keys))))
      })
      updateRows(virtualizer._willUpdate)
    },
    /** Scrolls to a row that isn't rendered. */
    reveal(key: string) {
      const top = topOf(key)
      if (top === undefined || untrack(positions).has(key)) return
      // Applies a postponed correction first. Without it, the row may lie above the container.
      isScrolling = false
      updateRows()
      updateRows(() => autoScroll.navigate(() => top))
    }
  }
}
