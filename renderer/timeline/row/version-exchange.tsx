// A file of which other versions are kept, each with a button that exchanges it with the present one.

import { createSignal, Index, Show } from "solid-js"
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

export type ExchangeableVersion = SetBackFile & VersionTexts

/** The texts for a file that the user has put back where there was none, or another one since. */
export const returnedTextsOf = ({ hasReplaced = false }: SetBackFile): VersionTexts => ({
  state: "ui.setBack.returned",
  action: hasReplaced ? "ui.setBack.takeOther" : "ui.setBack.moveOut"
})

/** An item of a list. `versions` are all of the same file. */
export function VersionExchange(props: { file: string; versions: readonly ExchangeableVersion[]; sessionID: string }) {
  const { t } = useLanguage()
  const sdk = useSDK()
  const [pending, setPending] = createSignal(false)
  const [failure, setFailure] = createSignal<unknown>()

  function explain(error: unknown) {
    const name = serverErrorBody(error)?.name
    if (name === "VersionGoneError") return t("ui.setBack.gone")
    return name === "FileRefusedError" ? t("ui.setBack.refused") : formatServerError(error, t)
  }

  const state = () => (props.versions.find(({ isExchanged }) => isExchanged) ?? props.versions.at(-1)!).state

  async function exchange({ version, isExchanged = false }: SetBackFile) {
    const { sessionID } = props
    const { client } = sdk()
    const others = props.versions.filter((other) => other.isExchanged && other.version !== version)
    setPending(true)
    setFailure(undefined)
    try {
      // Events update the list.
      for (const other of others)
        await client.session.exchangeVersion({ sessionID, version: other.version, isExchanged: false })
      await client.session.exchangeVersion({ sessionID, version, isExchanged: !isExchanged })
    } catch (error) {
      console.warn(`Could not exchange a file with ${version}`, error)
      setFailure(() => error)
    }
    setPending(false)
  }

  return (
    <li data-component="version-exchange">
      <FileLabel path={props.file} />
      <span>{t(state())}</span>
      <div data-slot="version-exchange-actions">
        <Index each={props.versions}>
          {(version) => (
            <Button
              size="compact"
              aria-label={`${t(version().action)} ${getFilename(props.file)}`}
              disabled={pending()}
              onClick={() => exchange(version())}
            >
              {t(version().action)}
            </Button>
          )}
        </Index>
      </div>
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
