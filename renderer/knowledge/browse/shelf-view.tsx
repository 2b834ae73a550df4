import { For, type JSX, Match, Show, Switch } from "solid-js"
import { LibraryEmpty, LibraryFailure, LibraryLoading } from "#renderer/documents/library.tsx"
import { Button, IconButton } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import type { Shelf } from "#renderer/knowledge/browse/shelf.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./shelf.css"

/** A folder's subfolders, then its documents. */
export function ShelfView<Document>(props: {
  shelf: Shelf<Document>
  /** The message for an empty folder. */
  empty: string
  emptyAction?: JSX.Element
  /** Renders the list item of a document. */
  children: (document: Document) => JSX.Element
}) {
  const { t } = useLanguage()
  const state = () => props.shelf.state
  const isEmpty = () => state().documents?.length === 0 && props.shelf.subfolders().length === 0
  return (
    <Show
      when={!state().failed}
      fallback={
        <LibraryFailure
          action={
            <Button size="compact" variant="ghost" disabled={state().loading} onClick={() => void props.shelf.load()}>
              {t("quorvel.knowledge.retry")}
            </Button>
          }
        >
          {t("quorvel.knowledge.error")}
        </LibraryFailure>
      }
    >
      <ul data-component="knowledge-works" aria-busy={state().loading}>
        <For each={props.shelf.subfolders()}>
          {({ id, name }) => (
            <li data-folder="">
              <Icon name="folder" />
              <button type="button" onClick={() => props.shelf.openFolder(id)}>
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
        <Pager shelf={props.shelf} />
      </Show>
    </Show>
  )
}

function Pager<Document>(props: { shelf: Shelf<Document> }) {
  const { t } = useLanguage()
  const state = () => props.shelf.state
  const Turn = (button: { to: number; icon: "chevron-left" | "chevron-right"; label: string }) => (
    <IconButton
      variant="ghost"
      icon={button.icon}
      aria-label={button.label}
      title={button.label}
      disabled={state().loading || button.to < 1 || button.to > state().pages}
      onClick={() => props.shelf.turn(button.to)}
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
