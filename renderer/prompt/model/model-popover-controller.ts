// The model popover's search and highlight, and what happens after it closes.

import { batch, createEffect, createMemo, createSignal, onCleanup } from "solid-js"
import { groupModels, matchesModelSearch } from "#renderer/dialogs/model/selectable.ts"
import { isComposing, latinKey } from "#renderer/kit/keyboard.ts"
import { adjacentItem } from "#renderer/kit/list/adjacent.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import { useModelDialogs } from "#renderer/prompt/model/dialogs.tsx"
import { modelKey, type ModelPickerProps, useOfferedModels } from "#renderer/prompt/model/offered.ts"

/** Not a model's key, because those contain a colon. */
export const manageKey = "manage"

const editableSelector = 'input, textarea, select, [contenteditable]:not([contenteditable="false"])'
/**
 * Key names longer than one character, which the length check in `isTypingKey` misses. The up and
 * down arrows are absent because they move the highlight.
 */
const EDITING_KEYS = new Set(["Backspace", "Delete", "ArrowLeft", "ArrowRight", "Home", "End"])

export function createModelSelectorController(props: ModelPickerProps & { onClose?: (() => void) | undefined }) {
  const offered = useOfferedModels(props)
  const dialogs = useModelDialogs()
  const { modelPickerProvider } = usePlatform()
  const [open, setOpen] = createSignal(false)
  const [search, setSearch] = createSignal("")
  const [active, setActive] = createSignal("")
  const [field, setField] = createSignal<HTMLInputElement>()
  /** Runs after the popover was removed from the page, because it moves the focus. */
  let afterClose: (() => void) | undefined

  const groups = createMemo(() =>
    groupModels(
      offered.models().filter((model) => matchesModelSearch(search(), model)),
      modelPickerProvider
    )
  )
  // The manage row is always last, so the list is never empty: if a search matches no model, Enter
  // opens the dialog for managing them.
  const options = () => [...groups().flatMap((group) => group.items.map(modelKey)), manageKey]
  const notifyClose = () => props.onClose?.()
  const manage = () => void dialogs.manage(offered.selection(), notifyClose)

  function current() {
    const model = offered.selection().current()
    return model && modelKey(model)
  }

  function show() {
    if (offered.selection().list().length === 0) return void dialogs.connect(notifyClose)
    // The search is cleared before the options are read, since an old search could hide the
    // current model. Without a current model, the first option is highlighted.
    batch(() => {
      afterClose = undefined
      setSearch("")
      setActive(options().find((key) => key === current()) ?? options()[0] ?? "")
      setOpen(true)
    })
  }

  function close(then?: () => void) {
    // Set before closing, because `onCloseAutoFocus` reads it once the popover goes away.
    afterClose = then
    setOpen(false)
  }

  function updateSearch(text: string) {
    setSearch(text)
    setActive(options()[0] ?? "")
  }

  function choose(key: string) {
    if (key === manageKey) return close(manage)
    const model = offered.models().find((model) => modelKey(model) === key)
    if (!model) return
    offered.select(model)
    close(notifyClose)
  }

  function onKeyDown(event: KeyboardEvent) {
    if (event.key === "Tab") return
    // Otherwise Escape would also stop the answer, and a shortcut would run behind the open popover.
    event.stopPropagation()
    // Enter and the arrows belong to the input method while it composes text, so they must not
    // choose a model.
    if (isComposing(event)) return
    if (event.key === "Escape") close(notifyClose)
    else if (event.altKey || event.metaKey) return
    else if (event.key === "Enter") choose(active())
    else if (event.key === "ArrowDown") move(1)
    else if (event.key === "ArrowUp") move(-1)
    else return
    // Reached only by the keys handled above; other keys keep their normal effect in the search
    // field.
    event.preventDefault()
  }

  // A highlight that is no longer among the options has index -1, which is raised to 0, so the
  // move starts from the first option.
  const move = (step: 1 | -1) =>
    setActive(adjacentItem(options(), Math.max(0, options().indexOf(active())), step) ?? "")

  /** Focuses the search field before the browser handles the key, so that the field receives it. */
  function forwardTyping(event: KeyboardEvent) {
    const { target } = event
    if (
      event.defaultPrevented ||
      !isTypingKey(event) ||
      (target instanceof Element && target.closest(editableSelector))
    )
      return
    // Only the propagation is stopped. The browser's default action still follows and types the
    // character into the newly focused field.
    event.stopPropagation()
    field()?.focus()
  }

  createEffect(() => {
    if (!open()) return
    document.addEventListener("keydown", forwardTyping, true)
    onCleanup(() => document.removeEventListener("keydown", forwardTyping, true))
  })

  return {
    open,
    search,
    active,
    groups,
    current,
    field,
    setField,
    setActive,
    updateSearch,
    choose,
    onKeyDown,
    // Closing from the popover's side doesn't go through `close`, which would erase a callback
    // that `choose` has just stored.
    onOpenChange: (wanted: boolean) => (wanted ? show() : setOpen(false)),
    onCloseAutoFocus(event: Event) {
      if (!afterClose) return
      event.preventDefault()
      // The popover focuses its trigger in the current task.
      setTimeout(afterClose)
      // The timer already holds the function, so clearing the variable only prevents a second run.
      afterClose = undefined
    }
  }
}

function isTypingKey(event: KeyboardEvent) {
  if (event.altKey) return false
  // With Ctrl or Meta, only the combination with "a" is forwarded, so that it selects the text of
  // the search field.
  if (event.ctrlKey || event.metaKey) return latinKey(event) === "a"
  return event.key.length === 1 || isComposing(event) || EDITING_KEYS.has(event.key)
}
