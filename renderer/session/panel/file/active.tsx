import { createMemo, type JSX, Show } from "solid-js"
import { useFile } from "#renderer/state/file/file.ts"
import { useSessionLayout } from "#renderer/state/route/session.ts"
import type { PanelController } from "../controller.ts"
import { PaneBoundary } from "../notices.tsx"
import { SessionFileView } from "./view.tsx"

/** The file whose tab is active. */
export function ActiveFile(props: { panel: PanelController; fallback?: JSX.Element }) {
  const [file, { sessionKey }] = [useFile(), useSessionLayout()]
  // Another session has its own comments and its own place in the same file.
  const shown = createMemo(() => {
    const [session, path] = [sessionKey(), file.pathFromTab(props.panel.activeFileTab() ?? "")]
    return path ? { session, path } : undefined
  })
  return (
    <Show when={shown()} keyed fallback={props.fallback}>
      {({ path }) => (
        <PaneBoundary>
          <SessionFileView path={path} review={props.panel.review} />
        </PaneBoundary>
      )}
    </Show>
  )
}
