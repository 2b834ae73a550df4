// Searches one viewer. Matches are counted in the whole text, and marked where their rows are drawn.

import { type Accessor, createSignal, onCleanup, onMount } from "solid-js"
import type { Content } from "#renderer/content/file/code/code-content.ts"
import type { CodeView } from "#renderer/content/file/code/code-view.ts"
import {
  centreMatch,
  clearMatches,
  drawnRanges,
  type Match,
  paintMatches,
  scan
} from "#renderer/content/file/find/matches.ts"
import { closeOtherFinds, type FindHost, markLastUsed, registerFind } from "#renderer/content/file/find/registry.ts"
import { isComposing } from "#renderer/kit/keyboard.ts"

export type FileFind = ReturnType<typeof createFileFind>

/**
 * Holds the state of one viewer's search. `refresh` turns text and query into visible matches,
 * `paint` marks those whose rows are drawn, and `showCurrent` brings the current one into view.
 * Changes to the query, the index or the open state end in one of these.
 */
export function createFileFind(
  { wrapper, overlay }: Record<"wrapper" | "overlay", () => HTMLElement>,
  view: Accessor<CodeView | undefined>
) {
  const [open, setOpen] = createSignal(false)
  const [query, setQuery] = createSignal("")
  const [matches, setMatches] = createSignal<readonly Match[]>([])
  const [index, setIndex] = createSignal(0)
  let input: HTMLInputElement | undefined
  /** Cached, as scrolling refreshes often without changing the text or the query. */
  let scanned: { content: Content | undefined; query: string; matches: Match[] } | undefined

  // `open` is `focus`, not the bare setter, so opening a search that is already open focuses its
  // input and selects the text again.
  const host: FindHost = { element: wrapper, isOpen: open, open: focus, close, next }
  onMount(() => onCleanup(registerFind(host)))
  // Highlights are registered under names shared by all viewers, so a closed search must not clear
  // them: they may belong to another one.
  onCleanup(() => open() && clearMatches(overlay()))

  function refresh({ reset = false } = {}) {
    const codeView = view()
    if (!open() || !codeView) return
    if (reset || scanned?.query !== query() || scanned.content !== codeView.content()) {
      scanned = { content: codeView.content(), query: query(), matches: scan(codeView.lines(), query().trim()) }
    }
    // Expanding folded lines adds matches. The current match stays the same one.
    const current = reset ? undefined : matches()[index()]
    // Filtering keeps the cached Match objects, so `indexOf` can find the current one by identity.
    // After a new scan the objects differ, and the index falls back to 0.
    const shown = setMatches(scanned.matches.filter((match) => !codeView.isFolded(match)))
    setIndex(current ? Math.max(0, shown.indexOf(current)) : 0)
    paint()
  }

  /** Returns the range of the current match if its row is drawn. */
  function paint() {
    const root = view()?.root()
    const match = matches()[index()]
    if (!root || !open()) return undefined
    const ranges = drawnRanges(root, matches())
    const current = match && ranges.get(match)
    paintMatches(overlay(), ranges.values(), current)
    return current
  }

  function showCurrent() {
    const match = matches()[index()]
    // A match in an undrawn row has no range to centre, so the code view gets its line, with
    // `centreCurrent` as the follow-up.
    if (!centreCurrent() && match) view()?.scrollToLine(match, centreCurrent)
  }

  /** Returns whether the current match's row is drawn. */
  function centreCurrent() {
    const range = paint()
    if (range) centreMatch(range, wrapper())
    return range !== undefined
  }

  function next(direction: 1 | -1) {
    const count = matches().length
    if (count === 0) return
    // Adding the count keeps the sum from going negative: with 5 matches, going back from 0 gives
    // (0 - 1 + 5) % 5 = 4, and going on from 4 gives 0.
    setIndex((index() + direction + count) % count)
    showCurrent()
  }

  function focus() {
    // Must come before `showCurrent`, since closing another search clears the shared highlights.
    closeOtherFinds(host)
    markLastUsed(host)
    setOpen(true)
    // The search bar may be rendered only at the end of the running update.
    queueMicrotask(() => {
      input?.focus()
      input?.select()
    })
    showCurrent()
  }

  function close() {
    // Checked while the bar is still in the page. The input's parent is the whole bar, so focus on
    // one of its buttons counts too.
    if (input?.parentElement?.contains(document.activeElement)) wrapper().focus({ preventScroll: true })
    setOpen(false)
    setQuery("")
    setMatches([])
    setIndex(0)
    scanned = undefined
    clearMatches(overlay())
  }

  return {
    open,
    query,
    index,
    count: () => matches().length,
    focus,
    close,
    next,
    refresh,
    setInput: (element: HTMLInputElement) => void (input = element),
    setQuery(text: string) {
      // This is the signal's setter, not the method around it.
      setQuery(text)
      refresh({ reset: true })
      showCurrent()
    },
    onFocus: () => markLastUsed(host),
    onPointerDown() {
      markLastUsed(host)
      if (!wrapper().contains(document.activeElement)) wrapper().focus({ preventScroll: true, focusVisible: false })
    },
    onInputKeyDown(event: KeyboardEvent) {
      // Enter and Escape during composition belong to the input method. Other keys go on to the
      // input untouched.
      if (isComposing(event) || (event.key !== "Escape" && event.key !== "Enter")) return
      event.preventDefault()
      event.stopPropagation()
      if (event.key === "Escape") close()
      else next(event.shiftKey ? -1 : 1)
    }
  }
}
