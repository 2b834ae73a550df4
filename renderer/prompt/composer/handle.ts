// Access to an editor's focus and caret from outside. Offsets refer to the prompt's text.

import { createEffect, createRoot } from "solid-js"
import { createRegistry } from "#renderer/kit/registry.ts"

export interface EditorHandle {
  element: HTMLElement
  /** Doesn't scroll the page. */
  focus(): void
  /** Returns undefined while the selection is outside the editor. */
  caret(): number | undefined
  setCaret(offset: number): void
  /** Whether an input method is composing text in it. Reactive. */
  composing?(): boolean
}

const [handles, add] = createRegistry<EditorHandle>()

/** Registers an editor until the reactive owner is disposed. */
export const registerEditor = add

/** The editor that the user can see. */
export const activeEditor = () => handles().findLast(isEditorShown)

export const editorOf = (element: HTMLElement | undefined) => handles().find((handle) => handle.element === element)

/** While this is true, removing the editor would lose the words that are being composed. */
export const isEditorComposing = () => handles().some((handle) => handle.composing?.())

export const untilCompositionEnds = () =>
  new Promise<void>((resolve) =>
    createRoot((stop) =>
      createEffect(() => {
        if (isEditorComposing()) return
        stop()
        resolve()
      })
    )
  )

export const isEditorShown = ({ element }: EditorHandle) =>
  element.getClientRects().length > 0 && !element.closest('[inert], [hidden], [aria-hidden="true"]')

export function focusEditor(editor: EditorHandle | undefined, caret?: number) {
  editor?.focus()
  if (caret !== undefined) editor?.setCaret(caret)
}
