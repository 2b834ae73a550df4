// Decides which rows are in the page and where. Whatever changes (a page of history, a row's height), the new places
// and the scroll offset that keeps the reader's row still are written in one step, so no frame shows a jump.

import { defaultRangeExtractor, observeElementRect, Virtualizer } from "@tanstack/solid-virtual"
import { type Accessor, createComputed, createSignal, on, onCleanup, untrack } from "solid-js"
import type { AutoScroll } from "#renderer/kit/scroll/auto-scroll.ts"
import { observeElementOffsetReconnectAware } from "#renderer/timeline/list/offset.ts"
import { followSelectedRows, type SelectedRows } from "#renderer/timeline/list/selection.ts"
import { createFrameTask } from "#renderer/timeline/scroll/frame-task.ts"

interface PlacedRow {
  index: number
  /** From the top of the rows' container. */
  top: number
  size: number
  isMeasured: boolean
}

export type VirtualRows = ReturnType<typeof createVirtualRows>

const renderOverscan = 6
const headerHeight = 48
const padding = { start: 8, end: 24 }

/** The library's Solid adapter is not used: it draws a changed list at the old offset, which unmounts the rows in view. */
export function createVirtualRows(input: {
  keys: Accessor<readonly string[]>
  estimateSize: (key: string) => number
  auto: AutoScroll
  onResize: () => void
}) {
  const { auto } = input
  const [placed, setPlaced] = createSignal<ReadonlyMap<string, PlacedRow>>(new Map())
  let elements: { root: HTMLElement; container: HTMLElement } | undefined
  let indexes = new Map<string, number>()
  let selected: SelectedRows
  /** Writing the offset would end a smooth scroll, so a correction waits for its end and the rows are drawn higher. */
  let held = 0
  let height = 0
  let isScrolling = false
  let isBusy = false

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
    // The newest row stays, so that a streaming answer keeps its pace and its height while she reads elsewhere.
    rangeExtractor: (range) =>
      [...new Set([...defaultRangeExtractor(range), ...selectedIndexes(), range.count - 1])].sort((a, b) => a - b),
    observeElementRect,
    observeElementOffset: (virtualizer, report) =>
      observeElementOffsetReconnectAware(virtualizer, (_, scrolling) => {
        isScrolling = scrolling
        asOneChange(() => report((elements?.root.scrollTop ?? 0) + held, scrolling))
      }),
    // The offset has one writer, the auto-scroll.
    scrollToFn: () => {},
    // A resize observer may not resize the container: others observe that, and the browser would report a loop.
    onChange: () => isBusy || placing.schedule()
  })
  const placing = createFrameTask(asOneChange)
  const virtualizer = new Virtualizer(optionsFor([]))
  virtualizer.shouldAdjustScrollPositionOnItemSizeChange = () => false

  function selectedIndexes() {
    const ends = (selected ?? []).flatMap((key) => indexes.get(key) ?? [])
    const first = Math.min(...ends)
    return ends.length < 2 ? [] : Array.from({ length: Math.max(...ends) - first + 1 }, (_, index) => first + index)
  }

  function asOneChange(change?: () => void) {
    isBusy = true
    try {
      change?.()
      if (elements) untrack(() => place(elements!))
    } finally {
      isBusy = false
    }
  }

  function place({ root, container }: NonNullable<typeof elements>) {
    const [total, top] = [virtualizer.getTotalSize(), root.scrollTop]
    const isFollowing = !auto.userScrolled()
    const drift = isFollowing ? 0 : anchorDrift(top, top + root.clientHeight)
    const isFarFromTop = top > root.clientHeight + Math.abs(drift)
    held = isScrolling && isFarFromTop ? drift : 0

    if (height !== total - held) {
      height = total - held
      container.style.height = `${height}px`
      if (isFollowing) auto.scrollToBottom()
      input.onResize()
    }
    if (drift !== held) {
      const correction = auto.beginCorrection()
      correction.scrollBy(top + drift - root.scrollTop)
      correction.end()
    }
    virtualizer.scrollOffset = root.scrollTop + held
    const rows = virtualizer.getVirtualItems().map(({ key, index, start, size }) => {
      const isMeasured = virtualizer.itemSizeCache.has(key)
      return [String(key), { index, top: start - headerHeight - held, size, isMeasured }] as const
    })
    setPlaced(new Map(rows))
  }

  /** How far the first row in view would move. A row that has only an estimated height was not seen yet. */
  function anchorDrift(from: number, to: number) {
    const inView = [...placed()].filter(
      ([key, row]) => indexes.has(key) && row.top + row.size > from + 1 && row.top < to
    )
    const anchor = inView.find(([, row]) => row.isMeasured) ?? inView[0]
    return anchor ? topOf(anchor[0])! - anchor[1].top : held
  }

  function topOf(key: string) {
    const start = virtualizer.measurementsCache[indexes.get(key) ?? -1]?.start
    return start === undefined ? undefined : start - headerHeight
  }

  const unmeasured = new Set<HTMLElement>()
  /** Rows that were mounted together are measured in one layout, before they are painted. */
  function measure(element: HTMLElement) {
    if (unmeasured.add(element).size > 1) return
    queueMicrotask(() => {
      const rows = [...unmeasured].filter((row) => row.isConnected)
      unmeasured.clear()
      asOneChange(() => {
        // Forgets the rows that have left the page.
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
      asOneChange(() => {
        indexes = new Map(keys.map((key, index) => [key, index]))
        virtualizer.setOptions(optionsFor(keys))
      })
    )
  )
  onCleanup(virtualizer._didMount())
  onCleanup(() => (elements = undefined))

  return {
    placed,
    measure,
    mount(root: HTMLElement, container: HTMLElement) {
      elements = { root, container }
      followSelectedRows(container, (rows) => {
        selected = rows
        asOneChange(() => virtualizer.setOptions(optionsFor(untrack(input.keys))))
      })
      asOneChange(virtualizer._willUpdate)
    },
    /** Goes to a row that is not in the page. */
    reveal(key: string) {
      const top = topOf(key)
      if (top === undefined || untrack(placed).has(key)) return
      // A correction that still waits for the end of a scroll comes first: until then the row may lie above the container.
      isScrolling = false
      asOneChange()
      asOneChange(() => auto.navigate(() => top))
    }
  }
}
