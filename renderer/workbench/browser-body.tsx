/*
 * Fills the browser panel with the browser canvas, or with a notice if the shell has no browser
 * bridge.
 */
import { Show, untrack } from "solid-js"
import { BrowserCanvas } from "#renderer/browser/canvas.tsx"
import type { BrowserBodyProps } from "#renderer/workbench/bodies.ts"
import { DesktopNeeded } from "#renderer/workbench/frame/panel/panel-notices.tsx"
import { useShell } from "#renderer/workbench/shell/shell-context.ts"

export default function BrowserBody(props: BrowserBodyProps) {
  const { state, native } = useShell()
  // The panel is created again for another conversation.
  const sessionID = untrack(() => state.conversationID) || undefined
  // The condition yields the whole `native` object and not just its browser part, because
  // `focusView` belongs to `native` and is merged into the bridge.
  return (
    <Show when={native?.browser && native} fallback={<DesktopNeeded />}>
      {(native) => (
        <BrowserCanvas
          bridge={{ ...native().browser, focusView: native().focusView }}
          sessionID={sessionID}
          {...props}
        />
      )}
    </Show>
  )
}
