// The one way to an editor's focus and caret from outside it. Offsets are those of the prompt's text.

import { createSignal, onCleanup } from "solid-js"

export interface EditorHandle {
  element: HTMLElement
  /** Does not scroll the page. */
  focus(): void
  /** Nothing while the selection lies outside the editor. */
  caret(): number | undefined
  setCaret(offset: number): void
}

const [handles, setHandles] = createSignal<readonly EditorHandle[]>([])

/** Lasts as long as the reactive owner. */
export function registerEditor(handle: EditorHandle) {
  setHandles((others) => [...others, handle])
  onCleanup(() => setHandles((all) => all.filter((other) => other !== handle)))
}

/** The editor that the user can see. */
export const activeEditor = () => handles().findLast(isEditorShown)

export const isEditorShown = ({ element }: EditorHandle) =>
  element.getClientRects().length > 0 && !element.closest('[inert], [hidden], [aria-hidden="true"]')

export function focusEditor(editor: EditorHandle | undefined, caret?: number) {
  editor?.focus()
  if (caret !== undefined) editor?.setCaret(caret)
}
