// Renders only the visible rows of a list. All have the same height, so nothing is measured or kept for the others.

import { type Accessor, createEffect, createMemo, createSignal, For, type JSX, on, Show, splitProps } from "solid-js"
import { createElementSize } from "#renderer/kit/element-size.ts"
import { ScrollView } from "#renderer/kit/scroll/scroll-view.tsx"
import "./tree.css"

const ROW_HEIGHT = 28
const PADDING = 8
const SPARE_ROWS = 5

interface VirtualListProps<Item> extends Omit<JSX.HTMLAttributes<HTMLDivElement>, "children"> {
  items: readonly Item[]
  /** A row stays in the page as long as its key does, even if its item is replaced. */
  keyOf: (item: Item) => string
  /** Scrolled into view whenever this is a new object. */
  target: { key: string } | undefined
  children: (item: Accessor<Item>) => JSX.Element
}

export function VirtualList<Item>(props: VirtualListProps<Item>) {
  const [own, rest] = splitProps(props, ["items", "keyOf", "target", "children"])
  const [top, setTop] = createSignal(0)
  const { size, observe } = createElementSize()
  let viewport: HTMLElement | undefined

  const firstIndex = createMemo(() => Math.max(0, Math.floor(top() / ROW_HEIGHT) - SPARE_ROWS))
  const shownItems = createMemo(() => {
    const count = Math.ceil(size().height / ROW_HEIGHT) + 2 * SPARE_ROWS
    return new Map(own.items.slice(firstIndex(), firstIndex() + count).map((item) => [own.keyOf(item), item]))
  })

  function attach(element: HTMLElement) {
    viewport = element
    // The caller's element around the rows takes the focus and the keys.
    element.tabIndex = -1
    observe(element)
  }

  function scrollToRow(key: string) {
    const index = own.items.findIndex((item) => own.keyOf(item) === key)
    if (!viewport || index < 0) return
    const minScrollTop = (index + 1) * ROW_HEIGHT + 2 * PADDING - size().height
    viewport.scrollTop = Math.min(index * ROW_HEIGHT, Math.max(minScrollTop, viewport.scrollTop))
    setTop(viewport.scrollTop)
  }

  const isLaidOut = createMemo(() => size().height > 0)
  createEffect(
    on([() => own.target, isLaidOut], ([target, isLaidOut]) => target && isLaidOut && scrollToRow(target.key))
  )

  return (
    <ScrollView class="file-rows" viewportRef={attach} onScroll={(event) => setTop(event.currentTarget.scrollTop)}>
      <div
        {...rest}
        style={{
          height: `${own.items.length * ROW_HEIGHT + 2 * PADDING}px`,
          padding: `${firstIndex() * ROW_HEIGHT + PADDING}px ${PADDING}px 0`
        }}
      >
        <For each={[...shownItems().keys()]}>
          {(key) => <Show when={shownItems().get(key)}>{(item) => own.children(item)}</Show>}
        </For>
      </div>
    </ScrollView>
  )
}
