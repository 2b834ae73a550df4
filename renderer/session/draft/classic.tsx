import { Show } from "solid-js"
import { getRelativeTime } from "#renderer/dialogs/palette/entries.ts"
import { Splash } from "#renderer/kit/display/logo.tsx"
import { getDirectory, getFilename } from "#renderer/kit/path.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import type { NewSessionWorkspace } from "#renderer/session/draft/draft-workspace-controller.ts"
import { NewSession } from "#renderer/session/draft/new-session.tsx"
import { SessionPanelFrame } from "#renderer/session/page/session-frame.tsx"
import { isManagedFolder } from "#renderer/state/project/workspace.ts"
import { useSync } from "#renderer/sync/sync.ts"
import "./classic.css"

/** The heading above the composer in the classic design, with the folder of the new session. */
function LegacyNewSessionView(props: { workspace: NewSessionWorkspace }) {
  const sync = useSync()
  const { t } = useLanguage()
  const root = () => props.workspace.project.root()
  // The server treats all folders without Git as one project, whose time would be wrong here.
  const time = () => (props.workspace.project.git() ? sync().project?.time : undefined)
  return (
    <header data-component="classic-new-session">
      <Splash />
      <h1>{t("session.new.title")}</h1>
      <Show when={!isManagedFolder(root())}>
        <p>
          {getDirectory(root())}
          <strong>{getFilename(root())}</strong>
        </p>
      </Show>
      <Show when={time()}>
        {(time) => (
          <p>
            {t("session.new.lastModified")} <strong>{getRelativeTime(time().updated || time().created, t)}</strong>
          </p>
        )}
      </Show>
    </header>
  )
}

/** The classic page for a new conversation in a directory. */
export default function ClassicStart() {
  return (
    <SessionPanelFrame>
      <NewSession intro={LegacyNewSessionView} />
    </SessionPanelFrame>
  )
}
