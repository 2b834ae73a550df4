import { isComposing } from "#renderer/kit/keyboard.ts"
import { ownScrollKey, scrollKey } from "#renderer/kit/scroll/keys.ts"

const KEEPS_ITS_KEYS = "[data-prevent-autofocus], input, textarea, select, [role='menu'], [role='listbox']"

/**
 * A key handler for the whole page that focuses the editor when the user types. It never prevents the default action.
 */
export function createTypeToFocus(page: {
  isDialogOpen: () => boolean
  editor: () => HTMLElement | undefined
  focusEditor: () => void
  scroller: () => HTMLElement | undefined
  markScrollGesture: (scroller: HTMLElement) => void
}) {
  function letGo() {
    page.editor()?.blur()
    // Focuses the timeline, because without a focused element the arrow and page keys would not scroll.
    page.scroller()?.focus({ preventScroll: true, focusVisible: false })
  }

  return (event: KeyboardEvent) => {
    if (event.defaultPrevented || isComposing(event) || page.isDialogOpen()) return
    const focused = deepestFocused()
    if (focused && focused === page.editor()) return void (event.key === "Escape" && letGo())
    if ([...event.composedPath(), focused].some(keepsItsKeys)) return

    if (scrollKey(event)) {
      const scroller = page.scroller()
      if (scroller && ownScrollKey(scroller, event)) page.markScrollGesture(scroller)
    } else if (event.key.length === 1 && !event.ctrlKey && !event.metaKey) page.focusEditor()
  }
}

function deepestFocused() {
  let focused = document.activeElement
  while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement
  return focused
}

const keepsItsKeys = (target: EventTarget | null) =>
  target instanceof HTMLElement && (target.isContentEditable || target.closest(KEEPS_ITS_KEYS) !== null)
