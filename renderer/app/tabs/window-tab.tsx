// The shared component for the tabs of drafts and sessions.

import { children, createUniqueId, type JSX, Show } from "solid-js"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { flag } from "#renderer/kit/part.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./window-tab.css"

const PRIMARY_MOUSE_BUTTON = 0
const MIDDLE_MOUSE_BUTTON = 1

export interface TabProps {
  active: boolean
  dragging: boolean
  onNavigate: () => void
  onClose: () => void
}

interface TabContent {
  href: string
  title: string
  icon: JSX.Element
  /** The tooltip. */
  hint?: string
  /** Replaces the title and the close button. */
  editor?: JSX.Element
  onRename?: () => void
}

export function Tab(props: TabProps & TabContent) {
  const { t } = useLanguage()
  const editor = children(() => props.editor)
  const titleID = createUniqueId()
  const closeID = createUniqueId()
  let justSelected = false

  function press(event: MouseEvent) {
    if (event.button !== PRIMARY_MOUSE_BUTTON) return
    justSelected = true
    // After Escape in a dialog, its button has the focus, which would keep the next conversation from focusing its editor.
    document.querySelector<HTMLElement>("button:focus-visible")?.blur()
    props.onNavigate()
  }

  function close(event: MouseEvent) {
    // The first click of a double click on a narrow tab shows its close button, which then gets the second click.
    if (event.detail > 1 && justSelected) props.onRename?.()
    else props.onClose()
  }

  function click(event: MouseEvent) {
    event.preventDefault()
    // `press` handles the pointer. A click with `detail` 0 comes from the keyboard.
    if (event.detail === 0) props.onNavigate()
  }

  return (
    <div
      data-component="titlebar-tab"
      data-active={flag(props.active)}
      data-dragging={flag(props.dragging)}
      data-editing={flag(editor())}
      // Keeps the focus in the page, and prevents scrolling with the middle button.
      onMouseDown={(event) => event.target instanceof HTMLInputElement || event.preventDefault()}
      // On Linux, the middle button would paste the selected text into the focused field.
      onMouseUp={(event) => event.target instanceof HTMLInputElement || event.preventDefault()}
      onPointerLeave={() => (justSelected = false)}
      onAuxClick={(event) => {
        if (event.button !== MIDDLE_MOUSE_BUTTON || event.target instanceof HTMLInputElement) return
        event.preventDefault()
        props.onClose()
      }}
    >
      <a
        href={props.href}
        title={props.hint}
        draggable={false}
        aria-current={props.active ? "page" : undefined}
        onMouseDown={press}
        on:click={click}
        onDblClick={() => props.onRename?.()}
        onKeyDown={(event) => event.key === "F2" && props.onRename?.()}
      >
        <span data-slot="tab-icon">{props.icon}</span>
        <span id={titleID} data-slot="tab-title">
          {props.title}
        </span>
      </a>
      <Show when={!editor()} fallback={editor()}>
        <IconButton
          variant="ghost-muted"
          size="small"
          icon="xmark-small"
          id={closeID}
          aria-labelledby={`${closeID} ${titleID}`}
          aria-label={t("common.closeTab")}
          title={t("common.closeTab")}
          onClick={close}
        />
      </Show>
    </div>
  )
}
