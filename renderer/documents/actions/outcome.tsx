// How an import goes and how it ended. What fails in the dialog is told there.

import { For, Show } from "solid-js"
import type { DocumentImportBatch } from "#common/cloud/import.ts"
import type { DocumentsActions } from "#renderer/documents/actions/document-actions-controller.ts"
import { LibraryFailure } from "#renderer/documents/library/notices.tsx"
import { ToolButton } from "#renderer/kit/control/tool-button.tsx"
import { Card, CardTitle } from "#renderer/kit/display/card.tsx"
import { createDelayedPending, LoadingStatusV2 } from "#renderer/kit/display/loader.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./document-actions.css"

/**
 * Three independent parts, so a result can stay visible while something else is shown. An error
 * appears here only while the dialog is closed, because the open dialog tells it itself.
 * Dismissing the error calls `actions.close`, whereas dismissing a result calls `dismissImport`.
 */
export function ImportOutcome(props: { actions: DocumentsActions }) {
  const { t } = useLanguage()
  const isImporting = createDelayedPending(() => props.actions.state.importing)
  return (
    <>
      <Show when={isImporting()}>
        <LoadingStatusV2>{t("quorvel.documents.importing")}</LoadingStatusV2>
      </Show>
      <Show when={!props.actions.state.open && props.actions.state.error}>
        {(error) => <LibraryFailure action={<Dismiss onClick={props.actions.close} />}>{error()}</LibraryFailure>}
      </Show>
      <Show when={props.actions.state.importResult}>
        {(result) => <ImportResult result={result()} onDismiss={props.actions.dismissImport} />}
      </Show>
    </>
  )
}

/**
 * Lists what went wrong under a heading with the number of imported documents. An issue whose
 * detail contains, for example, `writing.documents` gets a translated explanation instead, since
 * that wording is meant for the assistant; other details appear as they came.
 */
function ImportResult(props: { result: DocumentImportBatch; onDismiss: () => void }) {
  const { t, plural } = useLanguage()
  // A function rather than a value, so that Solid reads the prop again when another result
  // replaces this one.
  const count = () => props.result.documents.length
  // Success needs at least one document and no leftovers. With 2 documents, 0 issues and 1 file
  // not submitted, 0 + 1 is not 0, so the card is a warning. A result with three empty lists is a
  // warning too, because its count is 0.
  const isClean = () => count() > 0 && props.result.issues.length + props.result.notSubmitted.length === 0
  return (
    <Card class="qv-import-result" role="status" variant={isClean() ? "success" : "warning"}>
      <CardTitle>
        <Icon name={isClean() ? "circle-check" : "warning"} />
        <p>{count() > 0 ? plural("quorvel.documents.imported", count()) : t("quorvel.documents.importIncomplete")}</p>
        <Dismiss onClick={props.onDismiss} />
      </CardTitle>
      <ul>
        <For each={props.result.issues}>
          {({ name, detail }) => (
            <li>
              <b>{name}</b> {isUnconfirmed(detail) ? t("quorvel.documents.importUnconfirmed") : detail}
            </li>
          )}
        </For>
        <For each={props.result.notSubmitted}>
          {(name) => <li>{t("quorvel.documents.importNotSubmitted", { name })}</li>}
        </For>
      </ul>
    </Card>
  )
}

/** The assistant reads the same words, which name the tool that tells it more. */
const isUnconfirmed = (detail: string) => /\b(latex|writing)\.(projects|documents)\b/.test(detail)

/**
 * The arrow function reads `props.onClick` at the time of the click and keeps the click event from
 * reaching the handler.
 */
function Dismiss(props: { onClick: () => void }) {
  const { t } = useLanguage()
  return <ToolButton icon="close" size="small" label={t("common.close")} onClick={() => props.onClick()} />
}
