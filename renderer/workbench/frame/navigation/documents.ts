// The documents linked to the open conversation. Can also link the visible document or create a new one.

import { createMemo, createSignal } from "solid-js"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { sendEvent } from "#renderer/platform/event/window.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { draftSessionDocumentKey, type LambrekDocumentType } from "#renderer/session/documents/document.ts"
import { SessionDocumentRegistry as registry } from "#renderer/session/documents/registry.ts"
import { useShell } from "#renderer/workbench/shell/shell-context.ts"

export type ConversationDocuments = ReturnType<typeof createConversationDocuments>

/**
 * Derives everything from the key of the open conversation, so the list and the linkable document
 * follow when the user switches conversations. Needs the shell and language contexts, so it must
 * be called while a component is set up.
 */
export function createConversationDocuments() {
  const shell = useShell()
  const { t } = useLanguage()
  const { state, workspace } = shell
  const [creating, setCreating] = createSignal(false)
  // A conversation that has no ID yet is represented by its draft, so documents can be linked
  // before it exists.
  const key = createMemo(() => state.conversationID || draftSessionDocumentKey(state.conversationDraftID))
  const linked = createMemo(() => registry.sessionDocuments(key()))

  /** Returns the visible document, unless it is already linked. */
  function linkableDocument() {
    const tab = workspace.activeTab()
    // A page that is loading or has failed is not offered, nor is a tab that has no target or
    // shows a manuscript review.
    if (!key() || !tab?.targetID || tab.manuscriptReview || tab.loading || tab.failed) return
    // The active tab counts only while its own panel is open. With the panel hidden, no document
    // is visible to link.
    if (state.panel !== tab.module || linked().some(({ id }) => id === tab.targetID)) return
    return { module: tab.module, id: tab.targetID, title: tab.title, docType: tab.docType }
  }

  function linkCurrent() {
    const document = linkableDocument()
    if (!document) return
    const { module, id, title, docType } = document
    // Evaluates the conditions again through linkableDocument, because the tab can have changed
    // since the menu entry was drawn.
    registry.recordSessionDocument(key(), module, id, { bind: true, title, docType })
  }

  function unlink(id: string) {
    const owner = key()
    if (owner) registry.unlinkSessionDocument(owner, id)
  }

  async function createBlank(docType: LambrekDocumentType) {
    const word = shell.native?.word
    if (!shell.ensureSignedIn() || !word || creating()) return
    const scope = workspace.state.scope
    // Scope and owner are taken before the wait. If the user switches conversations meanwhile, the
    // document is still linked to the one it was created for.
    const owner = key()
    setCreating(true)
    const answer = await word
      .execute({
        op: "createDocument",
        ...(owner && { sessionID: owner }),
        title: t(`quorvel.new.${docType}.title`),
        docType
      })
      .catch(logFailure("create a document"))
    // Reached after a failed call too, because the catch above handles the rejection. Otherwise
    // creating would stay true and block further documents.
    setCreating(false)
    const id = answer?.ok && answer.value?.document?.id
    if (!id) return void showToast({ variant: "error", title: t("quorvel.new.failed") })
    registry.recordSessionDocument(owner, "writing", id, { docType })
    // Opens the document only if the user is still in the scope where it was requested, so that it
    // does not replace what they have moved on to.
    if (workspace.matchesCurrentScope(scope)) sendEvent("quorvel:open-project", { module: "writing", id, docType })
  }

  return { key, linked, linkableDocument, linkCurrent, unlink, creating, createBlank }
}
