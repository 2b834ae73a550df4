// Tells the main process which writing document the agent may edit in a session: the visible one, or the last visible
// one if a LaTeX file is shown now. The agent can then use both.

import { createEffect } from "solid-js"
import type { PreparationScope } from "#renderer/platform/event/session.ts"
import { listenTo } from "#renderer/platform/event/window.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { SessionDocumentRegistry as registry } from "#renderer/session/documents/registry.ts"
import { scopeIdentity } from "#renderer/workbench/scope-key.ts"
import { useShell } from "#renderer/workbench/shell/shell-context.ts"

export function useWritingSelection(visible: () => boolean) {
  const { native, workspace, state, language } = useShell()
  const selections = new Map<string, { documentID: string | null; done: Promise<boolean> }>()

  function shownDocumentID(sessionID: string | undefined) {
    const shown = workspace.activeTab()
    const tab = shown?.module === "latex" ? workspace.recentTab("writing") : shown
    if (!visible() || shown?.manuscriptReview || tab?.module !== "writing" || !tab.targetID) return null
    return sessionID && registry.isSessionDocumentUnlinked(sessionID, tab.targetID) ? null : tab.targetID
  }

  function select(documentID: string | null, sessionID: string, accountID: string) {
    if (!native?.word) return Promise.resolve(true)
    const key = JSON.stringify([accountID, sessionID])
    const known = selections.get(key)
    if (known?.documentID === documentID) return known.done
    const done = native.word
      .select(documentID, sessionID, accountID)
      .catch(logFailure("select the writing document"))
      .then((answer) => {
        // Removed, so that the next change retries.
        if (!answer?.ok && selections.get(key)?.done === done) selections.delete(key)
        return Boolean(answer?.ok)
      })
    selections.set(key, { documentID, done })
    return done
  }

  createEffect(() => {
    const scope = scopeIdentity(workspace.state.scope)
    if (scope?.sessionID) void select(shownDocumentID(scope.sessionID), scope.sessionID, scope.accountID)
  })

  listenTo("quorvel:session-prepare", (preparation) => {
    if (!isCurrentScope(workspace.state.scope, preparation)) return
    const documentID = shownDocumentID(preparation.id)
    const accountID = state.account?.userID
    // A new session has no selected document that would need to be cleared. This also avoids an error while offline.
    if (!documentID || !accountID) return
    preparation.register(async (sessionID) => {
      if (!(await select(documentID, sessionID, accountID)))
        throw new Error(language.t("quorvel.workspace.selectionFailed"))
    })
  })
}

function isCurrentScope(scope: string, { id, draftID, directory }: PreparationScope) {
  const [, , kind, name]: unknown[] = JSON.parse(scope || "[]")
  return id ? kind === "session" && name === id : kind === "draft" && name === (draftID || directory)
}
