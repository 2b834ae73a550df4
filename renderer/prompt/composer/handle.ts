// The one way to an editor's focus and caret from outside it. Offsets are those of the prompt's text.

import { createEffect, createRoot } from "solid-js"
import { createRegistry } from "#renderer/kit/registry.ts"

export interface EditorHandle {
  element: HTMLElement
  /** Does not scroll the page. */
  focus(): void
  /** Nothing while the selection lies outside the editor. */
  caret(): number | undefined
  setCaret(offset: number): void
  /** An input method is at work in it. Reactive. */
  composing?(): boolean
}

const [handles, add] = createRegistry<EditorHandle>()

/** Lasts as long as the reactive owner. */
export const registerEditor = add

/** The editor that the user can see. */
export const activeEditor = () => handles().findLast(isEditorShown)

export const editorOf = (element: HTMLElement | undefined) => handles().find((handle) => handle.element === element)

/** Taking the editor away now would drop the words that are being composed. */
export const isEditorComposing = () => handles().some((handle) => handle.composing?.())

export const untilComposed = () =>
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
