// Handles a list's keys and pointer, and scrolls the active row into view.

import { batch, createComputed, createEffect, createMemo, createSignal, on, onCleanup, untrack } from "solid-js"
import { isComposing } from "#renderer/kit/keyboard.ts"
import { type FilteredListProps, useFilteredList } from "#renderer/kit/list/filtered.ts"

interface ListRef {
  onKeyDown: (event: KeyboardEvent) => void
  setScrollRef: (element: HTMLElement | undefined) => void
  /** Also loads the items again if the text is the same. */
  setFilter: (text: string) => void
}

export interface ListBehaviour<Item> extends FilteredListProps<Item> {
  filter?: string | undefined
  onFilter?: (text: string) => void
  /**
   * Called with undefined when no item is active, for example when the filter matches nothing.
   */
  onMove?: (item: Item | undefined) => void
  /** Gets each key before the list; `preventDefault()` keeps the list from handling it. */
  onKeyEvent?: (event: KeyboardEvent, item: Item | undefined) => void
  ref?: (list: ListRef) => void
}

export type ListController<Item> = ReturnType<typeof createListController<Item>>

/**
 * Call it where effects have an owner, such as in a component: its computations and clean-ups end
 * with that owner.
 */
export function createListController<Item>(props: ListBehaviour<Item>) {
  const list = useFilteredList(props)
  const [scroller, setScroller] = createSignal<HTMLElement>()
  const setScrollRef = (element: HTMLElement | undefined) => void setScroller(element)
  // True while the pointer was the last to move the highlight. Scrolling is then left out, as it
  // would pull the rows away from under the pointer.
  let usesPointer = false

  function enterText(text: string) {
    usesPointer = false
    list.onInput(text)
    props.onFilter?.(text)
  }

  // Escape and the keys of an input method reach neither `onKeyEvent` nor the list, so Escape
  // remains for whatever surrounds the list.
  function onKeyDown(event: KeyboardEvent) {
    usesPointer = false
    if (event.key === "Escape" || isComposing(event)) return
    props.onKeyEvent?.(event, list.activeItem())
    if (!event.defaultPrevented) list.onKeyDown(event)
  }

  function scrollToCentre(key: string | undefined) {
    const box = scroller()
    const row = box && key !== undefined && findByKey(box, key)
    if (!row) return
    const { top, height } = row.getBoundingClientRect()
    // Adds the distance between the row's present and its centred position. With the box at 100
    // and 300 high, a row at 500 that is 40 high gives 500 - 100 - 130, so the box scrolls down by
    // 270.
    box.scrollTop += top - box.getBoundingClientRect().top - (box.clientHeight - height) / 2
  }

  // Goes past `enterText`, so a filter that comes from the owner is not reported back through
  // `onFilter`.
  createComputed(() => {
    if (props.filter !== undefined && props.filter !== list.filter()) list.onInput(props.filter)
  })

  createEffect(on(list.filter, () => scroller()?.scrollTo({ top: 0 }), { defer: true }))

  // A memo, so that the effect below runs again when the list becomes empty or filled, not at each
  // change of its items.
  const hasRows = createMemo(() => list.flat().length > 0)
  createEffect(() => {
    const current = props.current
    // The filter is read untracked: clearing it does not by itself bring the current row back to
    // the centre.
    if (current === undefined || !scroller() || !hasRows() || untrack(list.filter)) return
    const frame = requestAnimationFrame(() => scrollToCentre(props.key(current)))
    onCleanup(() => cancelAnimationFrame(frame))
  })

  // Runs when the items change as well as the highlight, so `onMove` can report the same item
  // again.
  createEffect(
    on([list.flat, list.active], ([items, key]) => {
      const item = list.activeItem()
      props.onMove?.(item)
      if (usesPointer || item === undefined) return
      // The first row scrolls to the very top instead of the centre, which also shows anything
      // above it in the box.
      if (item === items[0]) scroller()?.scrollTo({ top: 0 })
      else scrollToCentre(key)
    })
  )

  // Setting an equal text triggers nothing, hence the refetch. The batch joins both changes, so
  // that the items are computed once.
  const setFilter = (text: string) =>
    batch(() => {
      enterText(text)
      list.refetch()
    })
  // Hands out the methods once, while the controller is being created; a later change of `ref` has
  // no effect.
  untrack(() => props.ref?.({ onKeyDown, setScrollRef, setFilter }))

  return {
    ...list,
    scroller,
    setScrollRef,
    enterText,
    onKeyDown,
    hover(item: Item, event: MouseEvent) {
      // The browser also reports a mouse move when rows scroll under a resting pointer.
      if (event.movementX === 0 && event.movementY === 0) return
      usesPointer = true
      list.setActive(props.key(item))
    },
    // A highlight that was last moved by the keyboard stays when the pointer leaves.
    leave: () => usesPointer && list.setActive(undefined)
  }
}

/** Compares the attribute in JavaScript, so that keys need no escaping for a selector. */
export const findByKey = (container: Element, key: string) =>
  [...container.querySelectorAll<HTMLElement>('[data-slot="list-item"]')].find((row) => row.dataset["key"] === key)
