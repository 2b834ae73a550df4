// The projects, grouped by the day of their last change, and errors for the lists that could not be loaded.

import { createMemo, For, Match, Show, Switch, untrack } from "solid-js"
import type { DocumentsActions } from "#renderer/documents/actions/document-actions-controller.ts"
import type { DocumentsController } from "#renderer/documents/documents-controller.ts"
import { LibraryEmpty, LibraryFailure, LibraryLoading } from "#renderer/documents/library.tsx"
import type { DocumentProjectRow } from "#renderer/documents/list/documents-rows.ts"
import { DocumentsProject } from "#renderer/documents/list/project.tsx"
import { documentGroup, documentGroups } from "#renderer/documents/time.ts"
import { containsQuery, documentKey, showsKind } from "#renderer/documents/types.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { createState } from "#renderer/kit/state.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./documents-list.css"

export function DocumentsList(props: { controller: DocumentsController; actions: DocumentsActions }) {
  const { t } = useLanguage()
  const { rows, query, filter, latex } = untrack(() => props.controller)
  // Each change creates new row objects. Rendering by key keeps the elements, and thus an open menu and the focus.
  const byKey = createMemo(() => new Map(rows().map((row) => [documentKey(row), row])))
  const groups = createMemo(() => Map.groupBy(rows(), (row) => documentGroup(row.updated)))

  // Expanded rows are stored per search text, so a search expands projects without changing the state outside of it.
  const [toggled, update] = createState<Record<string, boolean>>({})
  const expansionKey = (row: DocumentProjectRow) => JSON.stringify([row.id, query().trim()])
  const isExpanded = (row: DocumentProjectRow) => toggled[expansionKey(row)] ?? !containsQuery(row.title, query())
  function toggle(row: DocumentProjectRow) {
    const key = expansionKey(row)
    const expanded = !isExpanded(row)
    update((draft) => (draft[key] = expanded))
  }

  return (
    <div data-component="documents-list">
      <For each={documentGroups.filter((group) => groups().has(group))} fallback={<EmptyDocumentsList {...props} />}>
        {(group) => (
          <section>
            <h2>{t(`quorvel.documents.${group}`)}</h2>
            <ul>
              <For each={groups().get(group)?.map(documentKey)}>
                {(key) => (
                  <Show when={byKey().get(key)}>
                    {(row) => (
                      <DocumentsProject
                        {...props}
                        project={row()}
                        expanded={isExpanded(row())}
                        onToggle={() => toggle(row())}
                      />
                    )}
                  </Show>
                )}
              </For>
            </ul>
          </section>
        )}
      </For>
      <Show when={latex.state.hasMore && showsKind(filter(), "latex")}>
        <Button size="small" variant="outline" disabled={latex.state.loading} onClick={() => void latex.load(true)}>
          {t("quorvel.documents.more")}
        </Button>
      </Show>
    </div>
  )
}

export function ListFailures(props: { controller: DocumentsController }) {
  const { t } = useLanguage()
  const { latex, writing } = untrack(() => props.controller)
  const sharedState = () => ({ failed: writing.sharedFailed(), loading: writing.sharedLoading() })
  const lists = [
    { name: "word", state: () => writing.projects.state, retry: writing.loadProjects },
    { name: "latex", state: () => latex.state, retry: latex.retry },
    { name: "docs", state: () => writing.ownDocuments.state, retry: writing.ownDocuments.load },
    { name: "sharedDocs", state: sharedState, retry: () => writing.loadShared(true) }
  ] as const
  return (
    <For each={lists.filter((list) => list.state().failed)}>
      {({ name, state, retry }) => (
        <LibraryFailure
          action={
            <Show when={state().failed !== "newer-data"}>
              <Button size="compact" variant="ghost" disabled={state().loading} onClick={() => void retry()}>
                {t(name === "sharedDocs" ? "quorvel.sessions.retry" : "quorvel.workspace.refresh")}
              </Button>
            </Show>
          }
        >
          {t(state().failed === "newer-data" ? "desktop.local.newerData" : `quorvel.documents.${name}Failed`)}
        </LibraryFailure>
      )}
    </For>
  )
}

/** After a failure the list may not be empty, so nothing is shown here. */
function EmptyDocumentsList(props: { controller: DocumentsController; actions: DocumentsActions }) {
  const { t } = useLanguage()
  return (
    <Switch>
      <Match when={props.controller.loading()}>
        <LibraryLoading />
      </Match>
      <Match when={props.controller.query().trim()}>
        <LibraryEmpty icon="search">{t("quorvel.documents.noMatch")}</LibraryEmpty>
      </Match>
      <Match when={!props.controller.failed()}>
        <LibraryEmpty
          icon="files"
          action={
            <Show when={showsKind(props.controller.filter(), "latex")}>
              <Button size="small" variant="outline" onClick={() => props.actions.dialog("createLatex")}>
                {t("quorvel.documents.newLatex")}
              </Button>
            </Show>
          }
        >
          {t("quorvel.documents.empty")}
        </LibraryEmpty>
      </Match>
    </Switch>
  )
}
