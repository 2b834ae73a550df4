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
  const cancelFocus = () => void setRequest(undefined)

  function cancelOutsidePanel({ target }: FocusEvent) {
    if (target instanceof Element && !target.closest(`#${TERMINAL_PANE_ID}`)) cancelFocus()
  }
  document.addEventListener("focusin", cancelOutsidePanel)
  onCleanup(() => document.removeEventListener("focusin", cancelOutsidePanel))

  function focusRequested(id: string) {
    const wanted = request()
    return wanted !== undefined && !wanted.pending && (wanted.id ?? id) === id
  }

  return {
    focusRequested,
    cancelFocus,
    requestFocus: (id?: string) => void setRequest({ id }),
    consumeFocus: (id: string) => void (focusRequested(id) && cancelFocus()),
    /** Returns a function that takes the terminal's id once it exists, or nothing if it could not be created. */
    reserveFocus() {
      const reserved = setRequest({ pending: true })
      return (id?: string) => void setRequest((now) => (now === reserved ? (id ? { id } : undefined) : now))
    }
  }
}
