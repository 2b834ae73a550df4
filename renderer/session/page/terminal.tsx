import { type Component, Show } from "solid-js"
import { Dynamic } from "solid-js/web"
import { ResizeHandle } from "#renderer/kit/panel/resize/handle.tsx"
import { createWindowHeight } from "#renderer/kit/window-width.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useLayout } from "#renderer/state/layout/layout.ts"
import type { createSizing } from "#renderer/state/panel/sizing.ts"
import { TERMINAL_PANE_ID } from "#renderer/state/panel/terminal-pane.ts"
import { useSessionLayout } from "#renderer/state/route/session.ts"

/** `maxShare` and `above` keep room for the content above the terminal if the window is low. */
const HEIGHT = { min: 100, collapse: 50, maxShare: 0.6, above: 280 }

interface TerminalPaneProps {
  terminal: Component | undefined
  /** Whether the terminal is below the other panels. It can then be resized. */
  isBelow: boolean
  sizing: ReturnType<typeof createSizing>
}

export function TerminalPane(props: TerminalPaneProps) {
  const { terminal } = useLayout()
  const { view } = useSessionLayout()
  const { t } = useLanguage()
  const windowHeight = createWindowHeight()
  const maxHeight = () =>
    Math.max(HEIGHT.min, Math.min(windowHeight() * HEIGHT.maxShare, windowHeight() - HEIGHT.above))
  const height = () => Math.min(terminal.height(), maxHeight())
  return (
    <div
      id={TERMINAL_PANE_ID}
      data-slot="terminal"
      tabIndex={-1}
      // In a low window, it shrinks to its header before the conversation does.
      style={props.isBelow ? { flex: `0 1000 ${height()}px` } : {}}
    >
      <Show when={props.isBelow}>
        <ResizeHandle
          label={t("terminal.title")}
          direction="vertical"
          size={height()}
          min={HEIGHT.min}
          max={maxHeight()}
          collapseThreshold={HEIGHT.collapse}
          onCollapse={view().terminal.close}
          {...props.sizing.dragProps(terminal.resize)}
        />
      </Show>
      <Dynamic component={props.terminal} />
    </div>
  )
}
