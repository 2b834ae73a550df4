import { isComposing } from "#renderer/kit/keyboard.ts"
import { canScrollKey, ownScrollKey, scrollKey } from "#renderer/kit/scroll/keys.ts"

/** The rest stays in view, so that the reader finds the place again. */
const SCREEN_SHARE = 0.9
const OWN_KEYS_SELECTOR = "input, textarea, select, [role='menu'], [role='listbox']"
/** The open conversation in the tabs and in the sidebar. */
const OPEN_TAB_SELECTOR = "a[aria-current='page']"
/** These close by themselves, and lead back to where the user was before. */
const FLOATING_SELECTOR = "[role='dialog'], [role='alertdialog'], [role='menu'], [role='listbox'], .toast-v2"

/**
 * Key handler for the whole page that focuses the editor when the user types in the conversation. Text that is typed
 * anywhere else was meant for something else, and Enter would send it. Prevents no default action, except that the keys
 * for whole pages scroll the conversation also from an editor that has nothing to scroll.
 */
export function createTypeToFocus(page: {
  isDialogOpen: () => boolean
  conversation: () => HTMLElement | undefined
  editor: () => HTMLElement | undefined
  focusEditor: () => void
  scroller: () => HTMLElement | undefined
  markScrollGesture: (scroller: HTMLElement) => void
}) {
  /** Whether the user's last click or focus was in the conversation. Counts while no element has the focus. */
  let wasInConversation = true

  function isInConversation(element: Element) {
    if (element.closest(OPEN_TAB_SELECTOR)) return true
    // The buttons in its header open other panels.
    return page.conversation()?.contains(element) === true && !element.closest("nav")
  }

  function recordPlace({ target }: Event) {
    if (target instanceof Element && !target.closest(FLOATING_SELECTOR)) wasInConversation = isInConversation(target)
  }

  function ownsKeyboard() {
    const { activeElement, body } = document
    return activeElement && activeElement !== body ? isInConversation(activeElement) : wasInConversation
  }

  function leaveEditor() {
    page.editor()?.blur()
    // Focuses the timeline, because without a focused element the arrow and page keys would not scroll.
    page.scroller()?.focus({ preventScroll: true, focusVisible: false })
  }

  function scrollByPage(event: KeyboardEvent, editor: Element) {
    const direction = { PageUp: -1, PageDown: 1 }[event.key]
    const key = scrollKey(event)
    const scroller = page.scroller()
    if (!direction || !key || !scroller || canScrollKey(editor, key)) return
    event.preventDefault()
    page.markScrollGesture(scroller)
    scroller.scrollBy({ top: direction * SCREEN_SHARE * scroller.clientHeight })
  }

  function handleKeyDown(event: KeyboardEvent) {
    if (event.defaultPrevented || isComposing(event) || page.isDialogOpen()) return
    const focused = deepestFocused()
    if (focused && focused === page.editor()) {
      if (event.key === "Escape") leaveEditor()
      return scrollByPage(event, focused)
    }
    if ([...event.composedPath(), focused].some(handlesOwnKeys)) return

    if (scrollKey(event)) {
      const scroller = page.scroller()
      if (scroller && ownScrollKey(scroller, event)) page.markScrollGesture(scroller)
    } else if (event.key.length === 1 && !event.ctrlKey && !event.metaKey && ownsKeyboard()) page.focusEditor()
  }

  return { recordPlace, handleKeyDown }
}

const CONTROL = "a, button, summary, label, input, textarea, select, audio, video, [contenteditable], [tabindex]"

/** Calls `focusEditor` after a click into the conversation that has selected nothing and opened nothing. */
export function focusAfterIdleClick(event: MouseEvent, scroller: HTMLElement | undefined, focusEditor: () => void) {
  const [target] = event.composedPath()
  // Selections in a shadow tree, as those of shown files, are invisible here.
  if (!scroller || !(target instanceof Element) || target !== event.target || !scroller.contains(target)) return
  const control = target.closest(CONTROL)
  const isOnText = !control || control.contains(scroller)
  // A click on selected text clears the selection only after this event.
  if (isOnText && hasSelection()) setTimeout(() => hasSelection() || focusEditor())
  else if (isOnText ? !event.defaultPrevented : isClickedButton(control, scroller, event)) focusEditor()
}

const hasSelection = () => Boolean(getSelection()?.toString())

/** Whether the button was pressed with the mouse, and has done its work without moving the focus elsewhere. */
function isClickedButton(control: Element, scroller: HTMLElement, { detail }: MouseEvent) {
  if (detail === 0 || !control.matches("button:not([aria-haspopup])")) return false
  // Copy buttons don't take the focus. It stays in the conversation if text was selected there.
  const isFocusLeft = document.activeElement === scroller || document.activeElement === document.body
  return isFocusLeft || (document.activeElement === control && !hasSelection())
}

function deepestFocused() {
  let focused = document.activeElement
  while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement
  return focused
}

const handlesOwnKeys = (target: EventTarget | null) =>
  target instanceof HTMLElement && (target.isContentEditable || target.closest(OWN_KEYS_SELECTOR) !== null)
