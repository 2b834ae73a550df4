import { createMemo, type JSX, Show } from "solid-js"
import { SessionFileView } from "#renderer/session/panel/file/session-file-view.tsx"
import { PaneBoundary } from "#renderer/session/panel/notices.tsx"
import type { PanelController } from "#renderer/session/panel/session-panel-controller.ts"
import { useFile } from "#renderer/state/file/file.ts"
import { useSessionLayout } from "#renderer/state/route/session.ts"

/** The file whose tab is active. */
export function ActiveFile(props: { panel: PanelController; fallback?: JSX.Element }) {
  const file = useFile()
  const { sessionKey } = useSessionLayout()
  // The key includes the session, which has its own comments and scroll position for the same file.
  const shownFile = createMemo(() => {
    const session = sessionKey()
    const path = file.pathFromTab(props.panel.activeFileTab() ?? "")
    return path ? { session, path } : undefined
  })
  return (
    <Show when={shownFile()} keyed fallback={props.fallback}>
      {({ path }) => (
        <PaneBoundary>
          <SessionFileView path={path} review={props.panel.review} />
        </PaneBoundary>
      )}
    </Show>
  )
}
