import { For, type JSX, Match, Show, Switch } from "solid-js"
import { LibraryEmpty, LibraryFailure, LibraryLoading } from "#renderer/documents/library.tsx"
import { Button, IconButton } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import type { DocumentList } from "#renderer/knowledge/browse/document-list.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./document-list.css"

/** A folder's subfolders, then its documents. */
export function DocumentListView<Document>(props: {
  documentList: DocumentList<Document>
  /** The message for an empty folder. */
  empty: string
  emptyAction?: JSX.Element
  /** Renders the list item of a document. */
  children: (document: Document) => JSX.Element
}) {
  const { t } = useLanguage()
  const state = () => props.documentList.state
  const isEmpty = () => state().documents?.length === 0 && props.documentList.subfolders().length === 0
  return (
    <Show
      when={!state().failed}
      fallback={
        <LibraryFailure
          action={
            <Button
              size="compact"
              variant="ghost"
              disabled={state().loading}
              onClick={() => void props.documentList.load()}
            >
              {t("quorvel.knowledge.retry")}
            </Button>
          }
        >
          {t("quorvel.knowledge.error")}
        </LibraryFailure>
      }
    >
      <ul data-component="knowledge-works" aria-busy={state().loading}>
        <For each={props.documentList.subfolders()}>
          {({ id, name }) => (
            <li data-folder="">
              <Icon name="folder" />
              <button type="button" onClick={() => props.documentList.openFolder(id)}>
                {name}
              </button>
            </li>
          )}
        </For>
        <For each={state().documents}>{(document) => props.children(document)}</For>
      </ul>
      <Switch>
        <Match when={!state().documents}>
          <LibraryLoading />
        </Match>
        <Match when={isEmpty()}>
          <LibraryEmpty icon="library" action={props.emptyAction}>
            {props.empty}
          </LibraryEmpty>
        </Match>
      </Switch>
      <Show when={state().pages > 1}>
        <Pager documentList={props.documentList} />
      </Show>
    </Show>
  )
}

function Pager<Document>(props: { documentList: DocumentList<Document> }) {
  const { t } = useLanguage()
  const state = () => props.documentList.state
  const Turn = (button: { to: number; icon: "chevron-left" | "chevron-right"; label: string }) => (
    <IconButton
      variant="ghost"
      icon={button.icon}
      aria-label={button.label}
      title={button.label}
      disabled={state().loading || button.to < 1 || button.to > state().pages}
      onClick={() => props.documentList.goToPage(button.to)}
    />
  )
  return (
    <div data-component="knowledge-pager">
      <Turn to={state().page - 1} icon="chevron-left" label={t("quorvel.knowledge.previous")} />
      <span role="status">{t("quorvel.knowledge.page", { page: state().page, pages: state().pages })}</span>
      <Turn to={state().page + 1} icon="chevron-right" label={t("quorvel.knowledge.next")} />
    </div>
  )
}
