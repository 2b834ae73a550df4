// The lists from which a conversation's documents can be opened again. Shown only inside the workbench.

import { createMemo, For, type JSX, Show } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { scrollSideways } from "#renderer/kit/scroll/sideways.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import {
  draftSessionDocumentKey,
  sessionDocumentKind,
  sessionDocumentTitle
} from "#renderer/session/documents/document.ts"
import { SessionDocumentIcon } from "#renderer/session/documents/icon.tsx"
import { SessionDocumentRegistry } from "#renderer/session/documents/registry.ts"
import { useShellSidebar } from "#renderer/state/shell-sidebar.ts"
import "#renderer/kit/scroll/fade.css"
import "./views.css"

/**
 * Disappears completely while there are no documents, so the page keeps no empty row. Each button
 * hands the item's module and id to the workbench, which does the opening.
 */
export function SessionDocumentBar(props: { sessionID: string | undefined }) {
  const workbench = useShellSidebar()
  const { t } = useLanguage()
  // A draft has no session id, so its documents are looked up under a key made from the
  // workbench's draft id. Once `sessionID` is set, the same accessor switches to the session's own
  // documents.
  const documents = useDocuments(() => props.sessionID ?? draftSessionDocumentKey(workbench?.conversationDraftID()))
  return (
    <Show when={documents().length > 0}>
      <div
        data-component="session-document-bar"
        onWheel={scrollSideways}
        data-fade-ends=""
        role="group"
        aria-label={t("quorvel.sessionDocuments.continue")}
      >
        <span>{t("quorvel.sessionDocuments.continue")}</span>
        <For each={documents()}>
          {(item) => (
            <Button
              size="compact"
              variant="outline"
              title={sessionDocumentTitle(t, item)}
              label={sessionDocumentTitle(t, item)}
              onClick={() => workbench?.openSessionDocument(item.module, item.id)}
            >
              <SessionDocumentIcon item={item} />
            </Button>
          )}
        </For>
      </div>
    </Show>
  )
}

/** Shown instead of an empty review. */
export function SessionDocumentsEmpty(props: { sessionID: string | undefined; fallback: JSX.Element }) {
  const workbench = useShellSidebar()
  const { t } = useLanguage()
  // Unlike the bar, this view has no draft key to fall back on: without a session id the lookup
  // key is undefined.
  const documents = useDocuments(() => props.sessionID)
  return (
    <Show when={documents().length > 0} fallback={props.fallback}>
      <section data-component="session-documents-empty">
        <h3>{t("quorvel.sessionDocuments.title")}</h3>
        <For each={documents()}>
          {(item) => {
            // Has to stay a function. `For` runs this callback once per item, so a plain value
            // would freeze, while the calls in the JSX below update the variant and the label when
            // the document opens or closes.
            const isOpen = () => workbench?.documentOpened(item.module, item.id)
            return (
              <Button
                variant={isOpen() ? "outline-muted" : "outline"}
                onClick={() => workbench?.openSessionDocument(item.module, item.id)}
              >
                <SessionDocumentIcon item={item} />
                <span data-slot="document-name">
                  <b>{sessionDocumentTitle(t, item)}</b>
                  <small>{sessionDocumentKind(t, item)}</small>
                </span>
                <small>{t(isOpen() ? "quorvel.sessionDocuments.opened" : "quorvel.sessionDocuments.openShort")}</small>
              </Button>
            )
          }}
        </For>
      </section>
    </Show>
  )
}

/**
 * Takes an accessor instead of a value, so the memo follows a change of session or draft without
 * the component being created again.
 */
function useDocuments(key: () => string | undefined) {
  const workbench = useShellSidebar()
  // Without a workbench, or before it is authorized, the registry is not read and the list is
  // empty. Both views then act as if there were no documents.
  const documents = createMemo(() => (workbench?.authorized() ? SessionDocumentRegistry.sessionDocuments(key()) : []))
  return documents
}
