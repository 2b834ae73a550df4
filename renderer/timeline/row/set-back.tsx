// What an undo has set back although the user may have written it, with a way to get it back.

import { createMemo, For, Show } from "solid-js"
import type { SetBackFile } from "#common/records/session.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { sameItems } from "#renderer/kit/same-items.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useOpenPath } from "#renderer/state/open-path.ts"
import type { OfferedVersion } from "#renderer/timeline/row/join-overwritten.ts"
import type { RowScope } from "#renderer/timeline/row/props.ts"
import {
  type ExchangeableVersion,
  returnedTextsOf,
  VersionExchange,
  type VersionTexts
} from "#renderer/timeline/row/version-exchange.tsx"
import { overwrittenTextsOf } from "#renderer/timeline/tool/overwritten.tsx"
import "./set-back.css"

const maxFiles = 5

interface SetBackFilesProps {
  setBack: { readonly id: string; readonly folder: string; readonly files: readonly OfferedVersion[] }
  scope: RowScope
}

export function SetBackFiles(props: SetBackFilesProps) {
  const { t } = useLanguage()
  const openPath = useOpenPath()
  const key = () => `set-back:${props.setBack.id}`
  const showAll = () => props.scope.isOpen(key()) === true
  const versionsByFile = createMemo(() => Map.groupBy(props.setBack.files, ({ file }) => file))
  const files = createMemo(() => [...versionsByFile().keys()], [], { equals: sameItems })
  const hiddenCount = () => files().length - maxFiles

  return (
    <div data-component="set-back">
      <Show when={files().length > 0}>
        <ul>
          <For each={showAll() ? files() : files().slice(0, maxFiles)}>
            {(file) => (
              <VersionExchange
                file={file}
                versions={withTexts(versionsByFile().get(file)!)}
                sessionID={props.scope.sessionID}
              />
            )}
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
        {t(files().length > 0 ? "ui.setBack.kept" : "ui.setBack.noFiles")}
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

function withTexts(versions: readonly OfferedVersion[]): readonly ExchangeableVersion[] {
  const isSetBack = versions.some(({ isOverwritten = false }) => !isOverwritten)
  return versions.map((version) => {
    if (!version.isOverwritten) return { ...version, ...textsOf(version) }
    const texts = { ...version, ...overwrittenTextsOf(version) }
    // What the command had written is no longer in its place, unless the user has exchanged the two before the undo.
    if (version.isExchanged && !version.isNew)
      texts.action = isSetBack ? "ui.setBack.takeEarlier" : "ui.setBack.takeOther"
    return texts
  })
}

function textsOf(version: SetBackFile): VersionTexts {
  const { isNew = false, isExchanged = false } = version
  if (isNew)
    return isExchanged ? returnedTextsOf(version) : { state: "ui.setBack.removed", action: "ui.setBack.return" }
  return isExchanged
    ? { state: "ui.setBack.exchanged", action: "ui.setBack.takeEarlier" }
    : { state: "ui.setBack.restored", action: "ui.setBack.takeLater" }
}
