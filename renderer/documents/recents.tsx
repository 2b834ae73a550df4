/*
 * Shows the recently opened documents as cards, with a failure message and a retry button if
 * details couldn't be fetched. `createRecents` chooses and fetches the rows; the component reads
 * its accessors and passes the document of a clicked card to the controller's `onOpen`. With
 * neither cards nor a failure, the whole section is absent. A card gets its row and project name
 * as props and doesn't touch the controller.
 */
import { Index, Show, untrack } from "solid-js"
import type { DocumentsController } from "#renderer/documents/documents-controller.ts"
import { LibraryFailure, TypeIcon } from "#renderer/documents/library.tsx"
import { createRecents, type RecentDocumentRow } from "#renderer/documents/recents-controller.ts"
import { formatTime } from "#renderer/documents/time.ts"
import { documentTypes, typeColor } from "#renderer/documents/types.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./recents.css"

export function DocumentsRecents(props: { controller: DocumentsController }) {
  const { t } = useLanguage()
  // Read once: the memos and the effect created here stay bound to this controller for the
  // component's life.
  const recents = createRecents(untrack(() => props.controller))
  // Passes on only what identifies and names the document; the row's type, time and project stay
  // here.
  const open = ({ kind, id, title, docType }: RecentDocumentRow) =>
    props.controller.props.onOpen({ kind, id, title, docType })
  // Disabled during a fetch, so that clicks don't keep superseding the run in progress.
  const retry = () => (
    <Button size="compact" variant="ghost" disabled={recents.loading()} onClick={() => void recents.refresh()}>
      {t("quorvel.sessions.retry")}
    </Button>
  )
  return (
    <Show when={recents.cards().length > 0 || recents.failed()}>
      <section data-component="documents-recents" aria-label={t("quorvel.documents.recent")}>
        <h2>{t("quorvel.documents.recent")}</h2>
        <Show when={recents.failed()}>
          <LibraryFailure action={retry()}>{t("quorvel.documents.recentFailed")}</LibraryFailure>
        </Show>
        <div data-slot="cards">
          <Index each={recents.cards()}>
            {(row) => <RecentCard row={row()} project={recents.projectName(row())} onOpen={() => open(row())} />}
          </Index>
        </div>
      </section>
    </Show>
  )
}

function RecentCard(props: { row: RecentDocumentRow; project: string; onOpen: () => void }) {
  const { t, intl } = useLanguage()
  const title = () => props.row.title || t("quorvel.documents.untitled")
  // The project's name is left out if it equals the title, as it would only repeat it.
  return (
    <button type="button" data-slot="card" title={title()} onClick={() => props.onOpen()}>
      <span data-slot="type" style={typeColor(props.row.type)}>
        <TypeIcon type={props.row.type} />
        {documentTypes[props.row.type].label}
      </span>
      <b>{title()}</b>
      <Show when={props.project && props.project !== props.row.title}>
        <small>{props.project}</small>
      </Show>
      <small>
        <Show when={formatTime(props.row.updated, intl(), "full")} fallback={t("quorvel.documents.unknownTime")}>
          {(time) => (
            <>
              {t("quorvel.latex.updatedAt")} <time datetime={props.row.updated ?? ""}>{time()}</time>
            </>
          )}
        </Show>
      </small>
    </button>
  )
}
