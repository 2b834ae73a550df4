/*
 * Lists the deleted files in the controller's state, each with a restore button and the day until
 * which it is kept. Creating the component loads nothing: it shows what `state.trash` holds and
 * asks for more only through the button that appears while `trashMore` is set. The note about an
 * empty trash also requires that nothing is being saved and no error is set, because the list can
 * be empty for these reasons too.
 */
import { For, Show } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { ToolButton } from "#renderer/kit/control/tool-button.tsx"
import { FileIcon } from "#renderer/kit/icon/file-icon.tsx"
import type { LatexController } from "#renderer/latex/source/source-controller.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

/** The project's deleted files. */
export function LatexTrash(props: { controller: LatexController; canRestore: boolean }) {
  const { t, intl } = useLanguage()
  const state = () => props.controller.state
  // An unreadable time parses to NaN, which is falsy, so the result is undefined and the row shows
  // no expiry. A valid one is given as a day in the user's time zone and without the year, such as
  // "Mar 5" in US English.
  const dayOf = (time: string) =>
    Date.parse(time) ? new Date(time).toLocaleDateString(intl(), { month: "short", day: "numeric" }) : undefined

  return (
    <div data-slot="sidebar-list">
      <ul>
        <For each={state().trash}>
          {(file) => (
            <li data-slot="trashed-file">
              <FileIcon node={{ path: file.path, type: "file" }} />
              <span title={file.path}>{file.path}</span>
              <ToolButton
                icon="arrow-undo-down"
                size="small"
                label={t("quorvel.latex.restoreFile")}
                disabled={!props.canRestore}
                onClick={() => void props.controller.restoreFile(file.id)}
              />
              <Show when={dayOf(file.expires)}>
                {(date) => <small>{t("quorvel.latex.trashExpires", { date: date() })}</small>}
              </Show>
            </li>
          )}
        </For>
      </ul>
      <Show when={state().trash.length === 0 && !state().saving && !state().error}>
        <p data-slot="sidebar-note">{t("quorvel.latex.trashEmpty")}</p>
      </Show>
      <Show when={state().trashMore}>
        <Button
          size="compact"
          variant="ghost"
          disabled={state().saving}
          onClick={() => void props.controller.loadTrash(true)}
        >
          {t("quorvel.latex.trashMore")}
        </Button>
      </Show>
    </div>
  )
}
