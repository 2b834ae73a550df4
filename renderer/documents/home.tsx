// Where the user finds, creates, imports and opens her documents and LaTeX projects.

import { Show } from "solid-js"
import { MenuV2 } from "#renderer/kit/menu/menu.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { createDocumentsActions } from "./actions/controller.ts"
import { DocumentsDialog } from "./actions/dialog.tsx"
import { ImportMenu, NewMenu } from "./actions/menus.tsx"
import { ImportOutcome } from "./actions/outcome.tsx"
import { createDocumentsController } from "./controller.ts"
import { LibraryFilters, LibraryMenu, LibrarySearch } from "./library/controls.tsx"
import { DocumentsList, ListFailures } from "./list/list.tsx"
import type { DocumentsHomeProps } from "./props.ts"
import { DocumentsRecents } from "./recents/recents.tsx"
import { createDocumentsTrash } from "./trash/controller.ts"
import { TrashDialog } from "./trash/dialog.tsx"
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
