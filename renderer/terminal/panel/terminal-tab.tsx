/*
 * Renders one terminal's tab with its context menu, and a text field while it is being renamed.
 * Only the editing state lives here; opening, closing, renaming and focus go through the shared
 * list. A double click or the menu starts a rename, and the field reports its text or a cancel
 * through `onEnd`, by key or on blur.
 */
import { createSignal, onMount, Show, untrack } from "solid-js"
import { InlineInput } from "#renderer/kit/control/field/inline-input.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { isComposing } from "#renderer/kit/keyboard.ts"
import { Menu } from "#renderer/kit/menu/menu.tsx"
import { PanelTabs } from "#renderer/kit/panel/tabs.tsx"
import { flag } from "#renderer/kit/part.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import type { TerminalEntry } from "#renderer/terminal/list/record.ts"
import type { TerminalList } from "#renderer/terminal/list/terminal-list.ts"
import { terminalTabLabel } from "#renderer/terminal/list/title.ts"

export function TerminalTab(props: { list: TerminalList; entry: TerminalEntry }) {
  const { t } = useLanguage()
  const [editing, setEditing] = createSignal(false)
  const label = () => terminalTabLabel(props.entry, t)
  const close = () => void props.list.close(props.entry.id)

  // The primary button has already opened the tab on pointer down. Opening it here as well covers
  // a click without a pointer, such as one from the keyboard.
  function select() {
    props.list.open(props.entry.id)
    props.list.requestFocus(props.entry.id)
  }

  function startRename() {
    // A view that is still loading would take the focus from the field.
    props.list.cancelFocus()
    setEditing(true)
  }

  function endRename(typed: string | undefined) {
    // Ending by key removes the focused field, and its blur may report the text once more. After
    // Escape that would save the name the user has just dropped, so only the first call counts.
    if (!editing()) return
    setEditing(false)
    const title = typed?.trim()
    // Blank or unchanged text keeps the title: "  " is trimmed to "" and dropped, while " build "
    // is saved as "build".
    if (title && title !== label()) void props.list.rename(props.entry.id, title)
  }

  return (
    <Menu.Context>
      <Menu.Context.Trigger role="presentation" data-terminal={props.entry.id} data-editing={flag(editing())}>
        <PanelTabs.Trigger
          value={props.entry.id}
          hideCloseButton={props.list.active() !== props.entry.id}
          closeButton={<PanelTabs.CloseButton aria-label={t("terminal.close")} onClick={close} />}
          onPointerDown={(event: PointerEvent) => event.button === 0 && props.list.open(props.entry.id)}
          onClick={select}
          onDblClick={startRename}
          onMiddleClick={close}
        >
          <Icon name="terminal" />
          {label()}
        </PanelTabs.Trigger>
        <Show when={editing()}>
          <RenameField title={label()} onEnd={endRename} onKeyEnd={() => props.list.requestFocus()} />
        </Show>
      </Menu.Context.Trigger>
      <Menu.Context.Portal>
        <Menu.Context.Content>
          <Menu.Item deferSelect onSelect={startRename}>
            {t("common.rename")}
          </Menu.Item>
          <Menu.Item deferSelect onSelect={close}>
            {t("common.close")}
          </Menu.Item>
        </Menu.Context.Content>
      </Menu.Context.Portal>
    </Menu.Context>
  )
}

/** `onEnd` gets undefined if the user cancels. */
function RenameField(props: { title: string; onEnd: (title: string | undefined) => void; onKeyEnd: () => void }) {
  const { t } = useLanguage()
  let field!: HTMLInputElement
  onMount(() => {
    field.focus()
    field.select()
  })

  // The list of tabs would handle the arrow keys and take the focus.
  const stopPropagation = (event: Event) => event.stopPropagation()

  function onKeyDown(event: KeyboardEvent) {
    stopPropagation(event)
    // Enter and Escape also end an input method's composition, which must not end the rename.
    if (isComposing(event) || (event.key !== "Enter" && event.key !== "Escape")) return
    event.preventDefault()
    props.onEnd(event.key === "Enter" ? field.value : undefined)
    // Only a key hands the focus back to the terminal. After a blur, the user has already put it
    // elsewhere.
    props.onKeyEnd()
  }

  // `on:` attaches the listeners to the field itself. Solid delegates the plain form of these
  // events to the document, where stopping them is too late for native listeners on the ancestors.
  // The title is read untracked, so that a new one doesn't replace what is being typed.
  return (
    <InlineInput
      ref={field}
      value={untrack(() => props.title)}
      aria-label={t("terminal.name")}
      spellcheck={false}
      on:keydown={onKeyDown}
      on:focusin={stopPropagation}
      on:mousedown={stopPropagation}
      on:contextmenu={stopPropagation}
      onBlur={() => props.onEnd(field.value)}
    />
  )
}
