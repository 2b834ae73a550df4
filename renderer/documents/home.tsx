// The documents home, where the user finds, creates, imports and opens documents and LaTeX projects.

import { For, Show } from "solid-js"
import type { DocumentImportBatch } from "#common/cloud/import.ts"
import {
  createDocumentsActions,
  type DocumentsActions
} from "#renderer/documents/actions/document-actions-controller.ts"
import { DocumentsDialog } from "#renderer/documents/actions/document-actions-dialog.tsx"
import { ImportMenu, NewMenu } from "#renderer/documents/actions/menus.tsx"
import { createDocumentsController } from "#renderer/documents/documents-controller.ts"
import {
  DismissButton,
  LibraryFailure,
  LibraryFilters,
  LibraryMenu,
  LibrarySearch
} from "#renderer/documents/library.tsx"
import { DocumentsList, ListFailures } from "#renderer/documents/list/documents-list.tsx"
import type { DocumentsHomeProps } from "#renderer/documents/props.ts"
import { DocumentsRecents } from "#renderer/documents/recents.tsx"
import { createDocumentsTrash } from "#renderer/documents/trash/trash-controller.ts"
import { TrashDialog } from "#renderer/documents/trash/trash-dialog.tsx"
import { Card, CardTitle } from "#renderer/kit/display/card.tsx"
import { createDelayedPending, LoadingStatus } from "#renderer/kit/display/loader.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { Menu } from "#renderer/kit/menu/menu.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { translateMessage } from "#renderer/platform/language/translate-message.ts"
import "./home.css"

export function DocumentsHome(props: DocumentsHomeProps) {
  const { t } = useLanguage()
  // The order matters: the actions and the trash are both built on the controller. Each is created
  // once per mounted home and then shared by the components below, so the menus, the notices, the
  // list and the dialog see the same busy state, error and import result.
  const controller = createDocumentsController(props)
  const actions = createDocumentsActions(controller)
  const trash = createDocumentsTrash(controller)
  // Taken from the controller, which reads the prop once, so the markup and the lists agree on
  // whether writing documents exist. Without `word` the filters are left out and the trash dialog
  // shows no types.
  const { bridge } = controller
  return (
    <div data-component="documents-home">
      <div data-slot="home-column">
        <header>
          <h1>{t("quorvel.module.documents")}</h1>
          <LibrarySearch
            label={t("quorvel.documents.search")}
            value={controller.query()}
            onChange={controller.setQuery}
          />

          <ImportMenu actions={actions} bridge={bridge} />

          <NewMenu actions={actions} bridge={bridge} />
          <LibraryMenu label={t("quorvel.documents.actions")} name={t("quorvel.documents.actions")}>
            <Menu.Item disabled={actions.state.busy || controller.loading()} onSelect={() => void controller.refresh()}>
              {t("quorvel.workspace.refresh")}
            </Menu.Item>
            <Menu.Item deferSelect onSelect={trash.open}>
              {t("quorvel.documents.trash")}
            </Menu.Item>
          </LibraryMenu>
        </header>
        <Show when={bridge.word}>
          <LibraryFilters label={t("quorvel.documents.filters")} value={props.filter} onChange={props.onFilter} />
        </Show>
        <div data-slot="home-notices">
          <ImportOutcome actions={actions} />
          <ListFailures controller={controller} />
        </div>
        <DocumentsRecents controller={controller} />
        <DocumentsList controller={controller} actions={actions} />
      </div>
      <DocumentsDialog actions={actions} />
      <TrashDialog trash={trash} hasTypes={Boolean(bridge.word)} />
    </div>
  )
}

/** Shows the progress and the result of an import, and errors that occur while the dialog is closed. */
function ImportOutcome(props: { actions: DocumentsActions }) {
  const { t } = useLanguage()
  // `importing` is null while there is no progress to show, and otherwise holds a name and perhaps
  // a percentage. The condition below joins this flag with the value itself, so the inner function
  // gets a real progress object and the line goes away once the value is null, whatever the flag
  // says. With a percentage of 43 the line ends in `43%`; while it is undefined or 0, only the
  // name is shown.
  const isImporting = createDelayedPending(() => props.actions.state.importing !== null)
  return (
    <>
      <Show when={isImporting() && props.actions.state.importing}>
        {(progress) => (
          <div data-slot="import-progress">
            <LoadingStatus>{t("quorvel.documents.importing", { name: progress().name })}</LoadingStatus>
            <Show when={progress().percent}>{(percent) => <span>{percent()}%</span>}</Show>
          </div>
        )}
      </Show>
      <Show when={!props.actions.state.open && props.actions.state.error}>
        {(error) => <LibraryFailure action={<DismissButton onClick={props.actions.close} />}>{error()}</LibraryFailure>}
      </Show>
      <Show when={props.actions.state.importResult}>
        {(result) => <ImportResult result={result()} onDismiss={props.actions.dismissImport} />}
      </Show>
    </>
  )
}

/**
 * Keeps what was imported apart from what wasn't: the heading counts the documents, the list names
 * each issue and then each file that was not submitted. An issue marked `isUnconfirmed` gets a
 * fixed explanation in place of its detail, which is written for the agent. Other details pass
 * through `translateMessage`.
 */
function ImportResult(props: { result: DocumentImportBatch; onDismiss: () => void }) {
  const { t, plural } = useLanguage()
  // Stays a function so that the heading, the icon and the color follow a new result without the
  // card being built again.
  const count = () => props.result.documents.length
  // One document with no issues and nothing left over gives 1 > 0 and 0 + 0 = 0, a success. One
  // document with one issue is a warning, though the heading still says that 1 was imported. With
  // no documents the heading says that the import is incomplete, even if both other lists are
  // empty.
  const isClean = () => count() > 0 && props.result.issues.length + props.result.notSubmitted.length === 0
  return (
    <Card class="qv-import-result" role="status" variant={isClean() ? "success" : "warning"}>
      <CardTitle>
        <Icon name={isClean() ? "circle-check" : "warning"} />
        <p>{count() > 0 ? plural("quorvel.documents.imported", count()) : t("quorvel.documents.importIncomplete")}</p>
        <DismissButton onClick={props.onDismiss} />
      </CardTitle>
      <ul>
        <For each={props.result.issues}>
          {({ name, detail, isUnconfirmed }) => (
            <li>
              <b>{name}</b> {isUnconfirmed ? t("quorvel.documents.importUnconfirmed") : translateMessage(t, detail)}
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
