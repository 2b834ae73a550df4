// What the tab of a draft and the tab of a session have in common.

import { children, type JSX, Show } from "solid-js"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { flag } from "#renderer/kit/part.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./tab.css"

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
  /** Takes the place of the title and the close button. */
  editor?: JSX.Element
  onRename?: () => void
}

export function Tab(props: TabProps & TabContent) {
  const { t } = useLanguage()
  const editor = children(() => props.editor)
  const isMiddle = (event: MouseEvent) => event.button === MIDDLE_MOUSE_BUTTON && !editor()

  function press(event: MouseEvent) {
    if (event.button !== PRIMARY_MOUSE_BUTTON) return
    // The focus stays in the page, so that typing goes on there.
    event.preventDefault()
    props.onNavigate()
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
      // Or the browser would start to scroll with the middle button.
      onMouseDown={(event) => isMiddle(event) && event.preventDefault()}
      onAuxClick={(event) => {
        if (!isMiddle(event)) return
        event.preventDefault()
        props.onClose()
      }}
    >
      <a
        href={props.href}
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
          onMouseDown={(event) => event.preventDefault()}
          onClick={() => props.onClose()}
        />
      </Show>
    </div>
  )
}
