// Synchronises the tab's state with the shared text of its open file.

import { batch, createComputed, createMemo, createSignal, on, onCleanup } from "solid-js"
import { mergeTexts } from "#common/latex/change.ts"
import type { Admission } from "#renderer/latex/source/shared/connection.ts"
import {
  acquireSession,
  type LatexCollaborationSession,
  SYNC_TIMEOUT_MS
} from "#renderer/latex/source/shared/session.ts"
import type { TabContext } from "#renderer/latex/source/source-context.ts"
import { translateMessage } from "#renderer/platform/language/translate-message.ts"

const PROBLEM_TEXTS = { refused: "quorvel.latex.sharingRefused", notStored: "quorvel.latex.sharingNotStored" } as const

export function createSharing({ state, setState, t }: TabContext) {
  const [admission, setAdmission] = createSignal<Admission>()
  /** Whether the file has opened with text from an earlier page. */
  let hasDraft = false
  const session = createMemo(on(admission, (given) => given && acquireSession(given)))
  const [mergedSession, setMergedSession] = createSignal<LatexCollaborationSession>()
  /** The session whose text the editor shows. Undefined during a conflict, so that edits stay out of the text. */
  const joinedSession = createMemo(() => (mergedSession() === session() && !state.conflict ? session() : undefined))
  const problem = createMemo(() => {
    const problem = session()?.problem()
    return problem ? translateMessage(t, problem.reason) || t(PROBLEM_TEXTS[problem.kind]) : ""
  })

  createComputed(() => setState({ syncStatus: session()?.status() ?? "idle" }))

  createComputed(
    on([session, () => session()?.hasSynced()], ([currentSession, hasSynced]) => {
      if (!currentSession) return
      if (hasSynced) return mergeLocalText(currentSession)
      const timer = setTimeout(stopSharing, SYNC_TIMEOUT_MS)
      onCleanup(() => clearTimeout(timer))
    })
  )

  createComputed(() => {
    const currentSession = joinedSession()
    if (currentSession)
      setState({
        content: currentSession.content(),
        ...(currentSession.isSaved() && { saved: currentSession.content() })
      })
  })

  /**
   * Adds the text that was typed since the file has opened. An old draft must not overwrite newer text by others without
   * the user's consent.
   */
  function mergeLocalText(currentSession: LatexCollaborationSession) {
    const content = currentSession.content()
    const mayMerge = !hasDraft || content === state.saved
    const merged = mayMerge ? mergeTexts(state.saved, state.content, content) : undefined
    batch(() => {
      if (merged !== undefined) currentSession.replace(merged)
      else if (state.content !== state.saved && state.content !== content)
        setState({ conflict: { content, version: state.version }, conflictOpen: true })
      setMergedSession(currentSession)
    })
  }

  /** Otherwise the file would stay read-only. Without a session it is saved with version checks. */
  function stopSharing() {
    console.warn("[latex] the collaboration server did not answer; editing without it")
    setAdmission(undefined)
  }

  return {
    session,
    joinedSession,
    problem,
    join(given: Admission, isDraft: boolean) {
      hasDraft = isDraft
      setAdmission(given)
    },
    leave: () => setAdmission()
  }
}
