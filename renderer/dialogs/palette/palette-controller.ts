// Holds the palette's text and its highlighted entry, and handles the choice.

import { batch, createEffect, createMemo, createSignal, on, onCleanup } from "solid-js"
import { firstHighlight, type PaletteEntry } from "#renderer/dialogs/palette/entries.ts"
import { createCommandPaletteModel, type PaletteInput } from "#renderer/dialogs/palette/model.ts"
import { useDialog } from "#renderer/kit/dialog/stack.tsx"
import { isComposing } from "#renderer/kit/keyboard.ts"
import { adjacentItem } from "#renderer/kit/list/adjacent.ts"
import { stepOf } from "#renderer/kit/list/filtered.ts"

export function createPalette(input: PaletteInput) {
  const dialog = useDialog()
  const [text, setText] = createSignal("")
  /** The entry that the user has moved to. Until then the first suitable one is highlighted, even if it changes. */
  const [movedTo, moveTo] = createSignal<string>()
  const [selectsWhenLoaded, setSelectsWhenLoaded] = createSignal(false)
  const model = createCommandPaletteModel(text, input)
  const entries = createMemo<PaletteEntry[]>(() => [...model.commands(), ...model.sessions(), ...model.files()])
  const active = createMemo(() => entries().find(({ id }) => id === movedTo()) ?? firstHighlight(entries(), text()))
  const activeID = createMemo(() => active()?.id)
  let chosen: PaletteEntry | undefined

  function enterText(typed: string) {
    batch(() => {
      setText(typed.trim())
      moveTo(undefined)
      setSelectsWhenLoaded(false)
    })
  }

  function select(entry: PaletteEntry | undefined) {
    if (!entry || chosen || dialog.active?.closing()) return
    chosen = entry
    dialog.close()
  }

  function onKeyDown(event: KeyboardEvent) {
    if (isComposing(event)) return
    const step = stepOf(event)
    if (!step && event.key !== "Enter") return
    event.preventDefault()
    if (!step) return void setSelectsWhenLoaded(true)
    const index = entries().findIndex(({ id }) => id === activeID())
    moveTo(adjacentItem(entries(), index, step)?.id)
  }

  // Enter right after the last letter waits for the results of the whole text.
  createEffect(() => {
    const entry = active()
    if (!selectsWhenLoaded() || (entry ? model.isStale(entry) : model.pending())) return
    setSelectsWhenLoaded(false)
    select(entry)
  })

  createEffect(
    on(activeID, () => {
      const entry = active()
      const undoPreview = entry?.type === "command" ? entry.option.onHighlight?.() : undefined
      onCleanup(() => chosen?.id === entry?.id || undoPreview?.())
    })
  )

  // Runs the entry after the dialog has closed and returned the focus, so that whatever it opens can take it.
  onCleanup(() => setTimeout(() => chosen && model.run(chosen)))

  return { ...model, text, activeID, isEmpty: () => entries().length === 0, enterText, moveTo, select, onKeyDown }
}
