import { Show } from "solid-js"
import { getRelativeTime } from "#renderer/dialogs/palette/entries.ts"
import { Splash } from "#renderer/kit/display/logo.tsx"
import { getDirectory, getFilename } from "#renderer/kit/path.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { isManagedFolder } from "#renderer/state/project/workspace.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { useSync } from "#renderer/sync/sync.ts"
import "./classic.css"

/** Above the composer of the classic layout: the folder in which the next session will work. */
export function LegacyNewSessionView() {
  const [sdk, sync, { t }] = [useSDK(), useSync(), useLanguage()]
  const root = () => sync().project?.worktree ?? sdk().directory
  const changed = () => sync().project?.time.updated || sync().project?.time.created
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
      <Show when={changed()}>
        {(time) => (
          <p>
            {t("session.new.lastModified")} <strong>{getRelativeTime(time(), t)}</strong>
          </p>
        )}
      </Show>
    </header>
  )
}
