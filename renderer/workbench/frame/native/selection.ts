// Tells the desktop which writing document the agent may work on in a session: the one on screen, or the last one that
// was, while a LaTeX file stands in its place. The agent has both then, as it has with the document in front.

import { createEffect } from "solid-js"
import type { PreparationScope } from "#renderer/platform/event/session.ts"
import { listenTo } from "#renderer/platform/event/window.ts"
import { failed } from "#renderer/platform/failed.ts"
import { SessionDocumentRegistry as registry } from "#renderer/session/documents/registry.ts"
import { scopeIdentity } from "#renderer/workbench/scope/key.ts"
import { useShell } from "#renderer/workbench/shell/shell-context.ts"

export function useWritingSelection(visible: () => boolean) {
  const { native, workspace, state, language } = useShell()
  const selections = new Map<string, { documentID: string | null; done: Promise<boolean> }>()

  function shownDocument(sessionID: string | undefined) {
    const shown = workspace.active()
    const tab = shown?.module === "latex" ? workspace.recent("writing") : shown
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
      .catch(failed("select the writing document"))
      .then((answer) => {
        // Forgotten, so that the next change tries again.
        if (!answer?.ok && selections.get(key)?.done === done) selections.delete(key)
        return Boolean(answer?.ok)
      })
    selections.set(key, { documentID, done })
    return done
  }

  createEffect(() => {
    const scope = scopeIdentity(workspace.state.scope)
    if (scope?.sessionID) void select(shownDocument(scope.sessionID), scope.sessionID, scope.accountID)
  })

  listenTo("quorvel:session-prepare", (preparing) => {
    if (!isCurrentScope(workspace.state.scope, preparing)) return
    const [documentID, accountID] = [shownDocument(preparing.id), state.account?.userID]
    // A new session has no document yet, so there is nothing to take from it, and she may be without a network.
    if (!documentID || !accountID) return
    preparing.register(async (sessionID) => {
      if (!(await select(documentID, sessionID, accountID)))
        throw new Error(language.t("quorvel.workspace.selectionFailed"))
    })
  })
}

function isCurrentScope(scope: string, { id, draftID, directory }: PreparationScope) {
  const [, , kind, name]: unknown[] = JSON.parse(scope || "[]")
  return id ? kind === "session" && name === id : kind === "draft" && name === (draftID || directory)
}
