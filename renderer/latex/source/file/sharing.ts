// Synchronises the tab's state with the shared text of its open file.

import { batch, createComputed, createMemo, createSignal, on, onCleanup } from "solid-js"
import { mergeTexts } from "#common/latex/change.ts"
import type { Drafts } from "#renderer/latex/source/file/drafts.ts"
import type { Admission } from "#renderer/latex/source/shared/connection.ts"
import {
  acquireSession,
  type LatexCollaborationSession,
  SYNC_TIMEOUT_MS
} from "#renderer/latex/source/shared/session.ts"
import type { TabContext } from "#renderer/latex/source/source-context.ts"
import { translateMessage } from "#renderer/platform/language/translate-message.ts"

const SETTLE_MS = 1000
const PROBLEM_TEXTS = { refused: "quorvel.latex.sharingRefused", notStored: "quorvel.latex.sharingNotStored" } as const

type Phase =
  /** The file can't be edited before the shared text is there. A restored draft is only in this tab. */
  | "opening"
  /**
   * The file is edited without the shared text, because the server is late, or because it was open before it joined. A
   * restored draft is saved by then, and would be added twice.
   */
  | "apart"
  /** The file takes part in the shared text after that. */
  | "rejoined"

export function createSharing({ state, setState, t }: TabContext, drafts: () => Drafts) {
  const [admission, setAdmission] = createSignal<Admission>()
  const connection = createMemo(on(admission, (given) => given && acquireSession(given)))
  const [phase, setPhase] = createSignal<Phase>("opening")
  /** Whether the file has opened with text from an earlier page. */
  let hasDraft = false
  const session = createMemo(() => (phase() === "apart" ? undefined : connection()))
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
      const timer = setTimeout(editWithoutSession, SYNC_TIMEOUT_MS)
      onCleanup(() => clearTimeout(timer))
    })
  )

  // Joins between two saves: one that is still running would store its words beside those in the shared text.
  createComputed(() => {
    const waiting = phase() === "apart" ? connection() : undefined
    if (!waiting?.hasSynced() || state.saving || state.composing || state.conflict) return
    if (waiting.content() === state.saved) return void setPhase("rejoined")
    // The last save may not have arrived in the shared text yet.
    const timer = setTimeout(setPhase, SETTLE_MS, "rejoined")
    onCleanup(() => clearTimeout(timer))
  })

  createComputed(() => {
    const currentSession = joinedSession()
    if (currentSession)
      setState({
        content: currentSession.content(),
        ...(currentSession.isSaved() && { saved: currentSession.content() })
      })
  })

  /** Adds what the user has typed since the file has opened, and what a restored draft has added to the shared text. */
  function mergeLocalText(currentSession: LatexCollaborationSession) {
    const restoredText = phase() === "opening" ? drafts().mergeInto(currentSession) : undefined
    const content = currentSession.content()
    const merged = restoredText === undefined ? mergeUnsaved(content) : mergeTexts(restoredText, state.content, content)
    batch(() => {
      if (merged !== undefined) {
        currentSession.replace(merged)
        setState({ content: merged })
      } else if (state.content !== state.saved && state.content !== content)
        setState({ conflict: { content, version: state.version }, conflictOpen: true })
      setMergedSession(currentSession)
    })
  }

  /** An old draft must not overwrite newer text by others without the user's consent. */
  function mergeUnsaved(content: string) {
    if (content === state.saved || drafts().hasShown(content)) return state.content
    return hasDraft ? undefined : mergeTexts(state.saved, state.content, content)
  }

  /** Otherwise the file would stay read-only. Without a session it is saved with version checks. */
  function editWithoutSession() {
    console.warn("[latex] the collaboration server did not answer; editing without it")
    setPhase("apart")
  }

  return {
    session,
    joinedSession,
    problem,
    /** While the file is already being edited, it joins between two saves. */
    join: (given: Admission, isDraft: boolean) =>
      batch(() => {
        hasDraft = isDraft
        setPhase(state.loading ? "opening" : "apart")
        setAdmission(given)
      }),
    leave: () => setAdmission()
  }
}
