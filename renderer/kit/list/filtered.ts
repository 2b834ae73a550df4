import { batch, createComputed, createMemo, createSignal, onCleanup, untrack } from "solid-js"
import { isComposing, latinKey } from "#renderer/kit/keyboard.ts"
import { adjacentItem } from "#renderer/kit/list/adjacent.ts"
import { arrangeItems, type Arrangement, type Group } from "#renderer/kit/list/groups.ts"

type Items<Item> = readonly Item[] | undefined

export interface FilteredListProps<Item> extends Arrangement<Item> {
  /** A function is called again for each filter text, and whenever a signal that it has read changes. */
  items: Items<Item> | ((filter: string) => Items<Item> | Promise<Items<Item>>)
  key: (item: Item) => string
  current?: Item | undefined
  /** No item is active until the user moves the highlight. */
  noInitialSelection?: boolean | undefined
  onSelect?: ((item: Item, index: number) => void) | undefined
}

/** A searchable, grouped list with one active item that the keyboard moves. */
export function useFilteredList<Item>(props: FilteredListProps<Item>) {
  const [filter, setFilter] = createSignal("")
  const [trackRefetch, refetch] = createSignal(undefined, { equals: false })
  const [groups, setGroups] = createSignal<Group<Item>[]>([])
  const [status, setStatus] = createSignal<"loading" | "ready" | "failed">("loading")
  const [active, setActive] = createSignal<string | undefined>(
    untrack(() => (props.current === undefined || props.noInitialSelection ? undefined : props.key(props.current)))
  )
  const flat = createMemo(() => groups().flatMap((group) => group.items))
  const activeIndex = () => flat().findIndex((item) => props.key(item) === active())

  // Searches can finish in any order, and only the latest counts.
  let newestComputation = 0
  /** Set when Enter is pressed while results are loading: it then selects from those, not from the previous ones. */
  let selectsWhenLoaded = false
  let shownFilter = ""
  onCleanup(() => newestComputation++)
  createComputed(() => {
    trackRefetch()
    const computation = ++newestComputation
    const text = filter()
    const apply = (items: Items<Item>, outcome: "ready" | "failed") => {
      if (computation !== newestComputation) return
      const next = arrangeItems(items ?? [], text, props)
      // The items may also change while the agent works. Enter must select the row that the user has moved to.
      const hasMoved = text === shownFilter && untrack(activeIndex) > 0
      shownFilter = text
      batch(() => {
        setGroups(next)
        setStatus(outcome)
        if (!hasMoved || untrack(activeIndex) < 0) untrack(reset)
      })
      if (selectsWhenLoaded) untrack(selectActive)
    }
    const source = props.items
    const items = typeof source === "function" ? source(text) : source
    if (!(items instanceof Promise)) return apply(items, "ready")
    setStatus("loading")
    items.then(
      (found) => apply(found, "ready"),
      (error: unknown) => {
        console.warn("The items of a list could not be loaded", error)
        apply([], "failed")
      }
    )
  })

  function reset() {
    const first = flat()[0]
    if (props.noInitialSelection) setActive("")
    else if (first !== undefined) setActive(props.key(first))
  }

  function enterText(text: string) {
    selectsWhenLoaded = false
    setFilter(text)
  }

  function selectActive() {
    selectsWhenLoaded = false
    const index = activeIndex()
    const item = flat()[index]
    if (item !== undefined) props.onSelect?.(item, index)
  }

  function onKeyDown(event: KeyboardEvent) {
    if (isComposing(event)) return
    if (event.key === "Enter") {
      event.preventDefault()
      if (status() === "loading") selectsWhenLoaded = true
      else selectActive()
      return
    }
    const step = stepOf(event)
    if (!step) return
    event.preventDefault()
    const next = adjacentItem(flat(), activeIndex(), step)
    if (next !== undefined) setActive(props.key(next))
  }

  return {
    /** The previous groups stay while new ones are loading. */
    grouped: {
      get latest() {
        return groups()
      },
      get loading() {
        return status() === "loading"
      },
      get failed() {
        return status() === "failed"
      }
    },
    flat,
    filter,
    onInput: enterText,
    clear: () => enterText(""),
    refetch: () => refetch(),
    reset,
    onKeyDown,
    active,
    activeItem: () => flat()[activeIndex()],
    setActive: (key: string | undefined) => void setActive(key)
  }
}

/** Returns how far a key moves the highlight of a list, or undefined. */
export function stepOf(event: KeyboardEvent) {
  if (event.altKey || event.metaKey) return
  if (event.ctrlKey && !event.shiftKey) return { n: 1, p: -1 }[latinKey(event)]
  return { ArrowDown: 1, ArrowUp: -1 }[event.key]
}
