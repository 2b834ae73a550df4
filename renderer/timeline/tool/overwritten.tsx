// The texts that were saved while a command ran and that it has overwritten, with a way to get them back.

import { For, Show } from "solid-js"
import type { ToolPart } from "#common/records/message.ts"
import type { SetBack, SetBackFile } from "#common/records/session.ts"
import { setBackIDOf } from "#common/tool/set-back-id.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useData } from "#renderer/state/directory/data.ts"
import { returnedTextsOf, VersionExchange, type VersionTexts } from "#renderer/timeline/row/version-exchange.tsx"
import "./overwritten.css"

/** On the card of the command. */
export function OverwrittenByCall(props: { part: ToolPart }) {
  const data = useData()
  // The record is found by the ID that belongs to this call. Without a list for the session or a
  // match in it, the result is undefined and the card shows nothing. As a function it is read
  // inside `Show`, which can then follow changes.
  const overwritten = () => data.store.set_back[props.part.sessionID]?.find(({ id }) => id === setBackIDOf(props.part))
  return (
    <Show when={overwritten()}>
      {(overwritten) => <OverwrittenFiles overwritten={overwritten()} sessionID={props.part.sessionID} />}
    </Show>
  )
}

/**
 * Each file gets its own exchange with a single version. The texts are spread last, so they win
 * over fields of the same name.
 */
function OverwrittenFiles(props: { overwritten: SetBack; sessionID: string }) {
  const { t } = useLanguage()
  return (
    <ul data-component="overwritten-files" aria-label={t("ui.tool.overwritten")}>
      <For each={props.overwritten.files}>
        {(version) => (
          <VersionExchange
            file={version.file}
            versions={[{ ...version, ...overwrittenTextsOf(version) }]}
            sessionID={props.sessionID}
          />
        )}
      </For>
    </ul>
  )
}

export function overwrittenTextsOf(version: SetBackFile): VersionTexts {
  // A missing flag counts as false, so a plain record reads as overwritten and offers the saved
  // text.
  const { isNew = false, isExchanged = false } = version
  // A new file has no other version to swap with: it is either deleted, and can be returned, or
  // already back.
  if (isNew) {
    return isExchanged
      ? returnedTextsOf(version)
      : { state: "ui.tool.overwritten.isDeleted", action: "ui.setBack.return" }
  }
  // The two results mirror each other: after the saved text is taken, the button offers the
  // command's text, and the other way round.
  return isExchanged
    ? { state: "ui.tool.overwritten.isSaved", action: "ui.tool.overwritten.takeNew" }
    : { state: "ui.tool.overwritten", action: "ui.tool.overwritten.takeSaved" }
}
