// The title bar controls of the classic design: the project folder, the status, and a switch for each panel.

import { Show } from "solid-js"
import { createWindowWidth, DESKTOP_WIDTH } from "#renderer/kit/window-width.ts"
import { OpenInApp } from "#renderer/session/header/open-in.tsx"
import { StatusPopover } from "#renderer/session/header/status.tsx"
import { PanelToggle } from "#renderer/session/header/toggle.tsx"
import { useSessionSlots } from "#renderer/session/slots.ts"
import { useLayout } from "#renderer/state/layout/layout.ts"
import { useSessionLayout } from "#renderer/state/route/session.ts"

/**
 * The default export is what `lazy` in the header expects. The component returns a fragment
 * without a mount of its own, so the caller decides where in the title bar it appears.
 */
export default function ClassicActions() {
  const slots = useSessionSlots()
  // `view` is an accessor. Calling it inside the JSX keeps the switches in step when the current
  // view changes.
  const { view } = useSessionLayout()
  // The file tree's state belongs to the layout, not to the session's view. Its switch therefore
  // passes its own `onToggle`, while the other two name only a command.
  const { fileTree } = useLayout()
  const width = createWindowWidth()
  return (
    <>
      <OpenInApp />
      <StatusPopover />
      <Show when={slots.terminal}>
        <PanelToggle
          command="terminal.toggle"
          icon="terminal"
          controls="terminal-panel"
          opened={view().terminal.opened()}
        />
      </Show>
      {/* A narrow window has tabs instead of these switches. */}
      <Show when={width() >= DESKTOP_WIDTH}>
        <PanelToggle
          command="review.toggle"
          icon="review"
          controls="review-panel"
          opened={view().reviewPanel.opened()}
        />
        <PanelToggle
          command="fileTree.toggle"
          icon="file-tree"
          controls="file-tree-panel"
          opened={fileTree.opened()}
          onToggle={fileTree.toggle}
        />
      </Show>
    </>
  )
}
