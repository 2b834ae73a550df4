// What the tab of a draft and the tab of a session have in common.

import { children, type JSX, Show } from "solid-js"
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
  /** Shown under a resting pointer. */
  hint?: string
  /** Takes the place of the title and the close button. */
  editor?: JSX.Element
  onRename?: () => void
}

export function Tab(props: TabProps & TabContent) {
  const { t } = useLanguage()
  const editor = children(() => props.editor)
  let justSelected = false

  function press(event: MouseEvent) {
    if (event.button !== PRIMARY_MOUSE_BUTTON) return
    justSelected = true
    // After Escape in a dialog its button has the focus again, and would keep it from the next conversation's editor.
    document.querySelector<HTMLElement>("button:focus-visible")?.blur()
    props.onNavigate()
  }

  function close(event: MouseEvent) {
    // Selecting a narrow tab puts its close button under the pointer, where the rest of a double click lands.
    if (event.detail > 1 && justSelected) props.onRename?.()
    else props.onClose()
  }

  function click(event: MouseEvent) {
    event.preventDefault()
    // A pointer has navigated on its press; a click without a count comes from the keyboard.
    if (event.detail === 0) props.onNavigate()
  }

  return (
    <div
      data-component="titlebar-tab"
      data-active={flag(props.active)}
      data-dragging={flag(props.dragging)}
      data-editing={flag(editor())}
      // The focus stays in the page, so that typing goes on there, and the middle button starts no scrolling.
      onMouseDown={(event) => event.target instanceof HTMLInputElement || event.preventDefault()}
      // Or Linux would paste the selected text there with the middle button.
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
        <span data-slot="tab-title">{props.title}</span>
      </a>
      <Show when={!editor()} fallback={editor()}>
        <IconButton
          variant="ghost-muted"
          size="small"
          icon="xmark-small"
          aria-label={t("common.closeTab")}
          title={t("common.closeTab")}
          onClick={close}
        />
      </Show>
    </div>
  )
}
