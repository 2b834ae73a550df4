import { createSignal, onCleanup } from "solid-js"

export const PANEL_ID = "terminal-panel"

/** Without an id it is meant for any terminal; a pending one for a terminal that is still being created. */
interface FocusRequest {
  id?: string | undefined
  pending?: boolean
}

/** Carries the wish for the keyboard focus to a view that may not exist yet, unless the user goes elsewhere first. */
export function createFocusRequests() {
  const [request, setRequest] = createSignal<FocusRequest>()
  const cancelFocus = () => void setRequest(undefined)

  function cancelOutsidePanel({ target }: FocusEvent) {
    if (target instanceof Element && !target.closest(`#${PANEL_ID}`)) cancelFocus()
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
    /** Answers the function that names the terminal once it exists, or none if it could not be created. */
    reserveFocus() {
      const reserved = setRequest({ pending: true })
      return (id?: string) => void setRequest((now) => (now === reserved ? (id ? { id } : undefined) : now))
    }
  }
}
