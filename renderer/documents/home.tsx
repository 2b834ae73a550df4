// Where the user finds, creates, imports and opens her documents and LaTeX projects.

import { Show } from "solid-js"
import { createDocumentsActions } from "#renderer/documents/actions/document-actions-controller.ts"
import { DocumentsDialog } from "#renderer/documents/actions/document-actions-dialog.tsx"
import { ImportMenu, NewMenu } from "#renderer/documents/actions/menus.tsx"
import { ImportOutcome } from "#renderer/documents/actions/outcome.tsx"
import { createDocumentsController } from "#renderer/documents/documents-controller.ts"
import { LibraryFilters, LibraryMenu, LibrarySearch } from "#renderer/documents/library/controls.tsx"
import { DocumentsList, ListFailures } from "#renderer/documents/list/documents-list.tsx"
import type { DocumentsHomeProps } from "#renderer/documents/props.ts"
import { DocumentsRecents } from "#renderer/documents/recents/recents.tsx"
import { createDocumentsTrash } from "#renderer/documents/trash/trash-controller.ts"
import { TrashDialog } from "#renderer/documents/trash/trash-dialog.tsx"
import { MenuV2 } from "#renderer/kit/menu/menu.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./home.css"

export function DocumentsHome(props: DocumentsHomeProps) {
  const { t } = useLanguage()
  const controller = createDocumentsController(props)
  const [actions, trash] = [createDocumentsActions(controller), createDocumentsTrash(controller)]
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
            <MenuV2.Item
              disabled={actions.state.busy || controller.loading()}
              onSelect={() => void controller.refresh()}
            >
              {t("quorvel.workspace.refresh")}
            </MenuV2.Item>
            <MenuV2.Item deferSelect onSelect={trash.open}>
              {t("quorvel.documents.trash")}
            </MenuV2.Item>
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
