// A file of which another version is kept, with a button that exchanges the two.

import { createSignal, Show } from "solid-js"
import type { SetBackFile } from "#common/records/session.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import type { TextKey } from "#renderer/kit/language/texts.ts"
import { getFilename } from "#renderer/kit/path.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useSDK } from "#renderer/sync/sdk.ts"
import { formatServerError, serverErrorBody } from "#renderer/sync/server/error.ts"
import { FileLabel } from "#renderer/timeline/artifact/label.tsx"
import "./version-exchange.css"

export interface VersionTexts {
  /** Says which version is in the project now. */
  state: TextKey
  /** What the button does. */
  action: TextKey
}

/** An item of a list. */
export function VersionExchange(props: { file: SetBackFile; sessionID: string; texts: VersionTexts }) {
  const { t } = useLanguage()
  const sdk = useSDK()
  const [pending, setPending] = createSignal(false)
  const [failure, setFailure] = createSignal<unknown>()

  function explain(error: unknown) {
    const name = serverErrorBody(error)?.name
    if (name === "VersionGoneError") return t("ui.setBack.gone")
    return name === "FileRefusedError" ? t("ui.setBack.refused") : formatServerError(error, t)
  }

  async function exchange() {
    const { version, isExchanged = false } = props.file
    setPending(true)
    setFailure(undefined)
    try {
      // An event updates the list.
      await sdk().client.session.exchangeVersion({ sessionID: props.sessionID, version, isExchanged: !isExchanged })
    } catch (error) {
      console.warn(`Could not exchange a file with ${version}`, error)
      setFailure(() => error)
    }
    setPending(false)
  }

  return (
    <li data-component="version-exchange">
      <FileLabel path={props.file.file} />
      <span>{t(props.texts.state)}</span>
      <Button
        size="compact"
        aria-label={`${t(props.texts.action)} ${getFilename(props.file.file)}`}
        disabled={pending()}
        onClick={exchange}
      >
        {t(props.texts.action)}
      </Button>
      <Show when={failure()}>
        {(error) => (
          <p data-slot="version-exchange-failure" role="alert">
            <Icon name="warning" />
            {explain(error())}
          </p>
        )}
      </Show>
    </li>
  )
}
