// What an undo has set back although the user may have written it, with a way to get it back.

import { For, Show } from "solid-js"
import type { SetBack, SetBackFile } from "#common/records/session.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useOpenPath } from "#renderer/state/open-path.ts"
import type { RowScope } from "#renderer/timeline/row/props.ts"
import { VersionExchange, type VersionTexts } from "#renderer/timeline/row/version-exchange.tsx"
import "./set-back.css"

const maxFiles = 5

export function SetBackFiles(props: { setBack: SetBack; scope: RowScope }) {
  const { t } = useLanguage()
  const openPath = useOpenPath()
  const key = () => `set-back:${props.setBack.id}`
  const showAll = () => props.scope.isOpen(key()) === true
  const hiddenCount = () => props.setBack.files.length - maxFiles

  return (
    <div data-component="set-back">
      <Show when={props.setBack.files.length > 0}>
        <ul>
          <For each={showAll() ? props.setBack.files : props.setBack.files.slice(0, maxFiles)}>
            {(file) => <VersionExchange file={file} sessionID={props.scope.sessionID} texts={textsOf(file)} />}
          </For>
        </ul>
      </Show>
      <Show when={hiddenCount() > 0}>
        <Button
          size="compact"
          variant="ghost-muted"
          aria-expanded={showAll()}
          onClick={() => props.scope.setOpen(key(), !showAll())}
        >
          {showAll() ? t("ui.sessionTurn.diffs.showLess") : t("ui.sessionTurn.diffs.more", { count: hiddenCount() })}
        </Button>
      </Show>
      <p data-slot="set-back-note">
        {t(props.setBack.files.length > 0 ? "ui.setBack.kept" : "ui.setBack.noFiles")}
        <Show when={openPath} fallback={<code>{props.setBack.folder}</code>}>
          {(open) => (
            <Button size="compact" variant="ghost-muted" onClick={() => open()(props.setBack.folder)}>
              {t("ui.setBack.openFolder")}
            </Button>
          )}
        </Show>
      </p>
    </div>
  )
}

function textsOf({ isNew = false, isExchanged = false }: SetBackFile): VersionTexts {
  if (isNew) {
    return isExchanged
      ? { state: "ui.setBack.returned", action: "ui.setBack.moveOut" }
      : { state: "ui.setBack.removed", action: "ui.setBack.return" }
  }
  return isExchanged
    ? { state: "ui.setBack.exchanged", action: "ui.setBack.takeEarlier" }
    : { state: "ui.setBack.restored", action: "ui.setBack.takeLater" }
}
