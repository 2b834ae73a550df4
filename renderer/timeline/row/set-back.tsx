// What an undo has set back although the user may have written it, with a way to get it back.

import { createSignal, For, Show } from "solid-js"
import type { SetBack, SetBackFile } from "#common/session.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { getFilename } from "#renderer/kit/path.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useOpenPath } from "#renderer/state/open-path.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { formatServerError, serverErrorBody } from "#renderer/sync/server/error.ts"
import { FileLabel } from "#renderer/timeline/artifact/label.tsx"
import type { RowScope } from "#renderer/timeline/row/props.ts"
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
            {(file) => <File file={file} sessionID={props.scope.sessionID} />}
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

function File(props: { file: SetBackFile; sessionID: string }) {
  const { t } = useLanguage()
  const sdk = useSDK()
  const [pending, setPending] = createSignal(false)
  const [failure, setFailure] = createSignal<unknown>()
  const isExchanged = () => props.file.isExchanged === true
  const label = () => t(isExchanged() ? "ui.setBack.takeEarlier" : "ui.setBack.takeLater")

  function explain(error: unknown) {
    const name = serverErrorBody(error)?.name
    if (name === "VersionGoneError") return t("ui.setBack.gone")
    return name === "FileRefusedError" ? t("ui.setBack.refused") : formatServerError(error, t)
  }

  async function exchange() {
    const { version } = props.file
    setPending(true)
    setFailure(undefined)
    try {
      // An event updates the list.
      await sdk().client.session.exchangeVersion({ sessionID: props.sessionID, version, isExchanged: !isExchanged() })
    } catch (error) {
      console.warn(`Could not exchange a file with ${version}`, error)
      setFailure(() => error)
    }
    setPending(false)
  }

  return (
    <li>
      <FileLabel path={props.file.file} />
      <span>{t(isExchanged() ? "ui.setBack.exchanged" : "ui.setBack.restored")}</span>
      <Button
        size="compact"
        aria-label={`${label()} ${getFilename(props.file.file)}`}
        disabled={pending()}
        onClick={exchange}
      >
        {label()}
      </Button>
      <Show when={failure()}>
        {(error) => (
          <p data-slot="set-back-failure" role="alert">
            <Icon name="warning" />
            {explain(error())}
          </p>
        )}
      </Show>
    </li>
  )
}
