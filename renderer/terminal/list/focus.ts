import { createSignal, onCleanup } from "solid-js"
import { TERMINAL_PANE_ID } from "#renderer/state/panel/terminal-pane.ts"

/** Without an id, any terminal may take the focus. A pending request is for a terminal that is still being created. */
interface FocusRequest {
  id?: string | undefined
  pending?: boolean
}

/** Keeps a request for the keyboard focus until its view exists, or the user focuses something outside the panel. */
export function createFocusRequests() {
  const [request, setRequest] = createSignal<FocusRequest>()
  /** Typed into the panel before its terminal can take it. Without these keys, the rest would be another command. */
  let typedAhead = ""

  function cancelFocus() {
    setRequest(undefined)
    typedAhead = ""
  }

  function cancelOutsidePanel({ target }: FocusEvent) {
    if (target instanceof Element && !target.closest(`#${TERMINAL_PANE_ID}`)) cancelFocus()
  }

  function recordTypedKey(event: KeyboardEvent) {
    if (!request() || !(event.target instanceof Element) || event.target.id !== TERMINAL_PANE_ID) return
    // AltGr is reported as Ctrl and Alt together.
    if (event.metaKey || event.ctrlKey !== event.altKey) return
    if (event.key === "Backspace") typedAhead = typedAhead.slice(0, -1)
    else if (event.key === "Enter") typedAhead += "\r"
    else if (event.key.length === 1) typedAhead += event.key
  }

  document.addEventListener("focusin", cancelOutsidePanel)
  document.addEventListener("keydown", recordTypedKey)
  onCleanup(() => {
    document.removeEventListener("focusin", cancelOutsidePanel)
    document.removeEventListener("keydown", recordTypedKey)
  })

  function focusRequested(id: string) {
    const wanted = request()
    return wanted !== undefined && !wanted.pending && (wanted.id ?? id) === id
  }

  return {
    focusRequested,
    cancelFocus,
    requestFocus: (id?: string) => void setRequest({ id }),
    /** Ends the request, and returns what the user has typed meanwhile. */
    consumeFocus() {
      const typed = typedAhead
      cancelFocus()
      return typed
    },
    /** Returns a function that takes the terminal's id once it exists, or nothing if it could not be created. */
    reserveFocus() {
      const reserved = setRequest({ pending: true })
      return (id?: string) => void setRequest((now) => (now === reserved ? (id ? { id } : undefined) : now))
    }
  }
}
