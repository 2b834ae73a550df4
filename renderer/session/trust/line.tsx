// The line above the editor that asks whether the folder's settings may take effect. Until then, only they are
// withheld.

import { Show } from "solid-js"
import { runsProgram } from "#common/safety/trust-program.ts"
import { useLazyDialog } from "#renderer/dialogs/lazy.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { createTrustAnswer } from "#renderer/session/trust/answer.ts"
import { useSync } from "#renderer/sync/sync.ts"
import "./line.css"

export function FolderTrustLine() {
  const sync = useSync()
  const answer = createTrustAnswer()
  const show = useLazyDialog()
  const { t } = useLanguage()
  const trust = () => sync().data.trust
  const openDialog = () =>
    show(import("#renderer/session/trust/folder-trust-dialog.tsx"), ({ FolderTrustDialog }) => (
      <FolderTrustDialog trust={trust()} answer={answer} />
    ))

  /** Opens the dialog first if agreeing would stop running work, which the dialog explains. */
  const trustFolder = async () => void ((await answer.hasRunningWork()) ? openDialog() : answer.trustFolder())

  return (
    <Show when={trust().held.length > 0}>
      {/* Keeps the focus in the editor, where the user may be writing. */}
      <div data-component="folder-trust" onMouseDown={(event) => event.preventDefault()}>
        <Icon name="shield" />
        <span role="status">{t(trust().held.some(runsProgram) ? "trust.runs" : "trust.asks")}</span>
        <Button size="compact" variant="ghost" onClick={openDialog}>
          {t("trust.view")}
        </Button>
        <Button size="compact" variant="ghost-accent" disabled={answer.isSending()} onClick={trustFolder}>
          {t(answer.isSending() ? "trust.sending" : "trust.agree")}
        </Button>
      </div>
    </Show>
  )
}
