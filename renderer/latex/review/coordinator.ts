// Runs one decision at a time for each project, across all its tabs: they save, wait, and then apply the outcome.

import { createComputed, createMemo, createSignal, on } from "solid-js"
import type { DesktopFailureCode, DesktopResult } from "#common/bridge/result.ts"
import type { ReviewAction } from "#common/latex/records.ts"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"
import { prepareEachTab } from "#renderer/latex/each-tab.ts"
import { type LatexReviewOutcome, latexReviewResult } from "#renderer/latex/review/records.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"

/** A tab that edits a project. It has no editor while its content is not mounted. */
export interface ProjectTab {
  id: string
  /**
   * While this is true, the tab counts as not ready, whatever its editor says.
   */
  loading: boolean
  /**
   * Read only while the tab has no editor, like `failed`. A mounted editor is asked itself.
   */
  dirty: boolean
  failed: boolean
  editor: ReviewedEditor | undefined
}

interface ReviewedEditor {
  /**
   * Asked again after a successful save, because the text may have changed while it was being
   * saved.
   */
  dirty(): boolean
  save(): Promise<boolean>
  /**
   * Where present, it replaces both the save and the check for unsaved text.
   */
  prepareReview?(): Promise<boolean>
  /**
   * `false` or a failure adds a "sync" error to the outcome. An editor without this method counts
   * as up to date.
   */
  applyReview?(outcome: LatexReviewOutcome): boolean | Promise<boolean>
}

interface CoordinatorProps {
  /** Changes when another account's data is shown. */
  account: string
  /**
   * Asked anew after the request, so the outcome goes to the tabs that are open by then.
   */
  tabsOf: (projectID: string) => readonly ProjectTab[]
}

export const { provider: LatexReviewCoordinatorProvider, use: useLatexReviewCoordinator } = createSimpleContext({
  name: "LatexReviewCoordinator",
  init: createLatexReviewCoordinator
})

export function createLatexReviewCoordinator(props: CoordinatorProps) {
  const [lockedProjects, setLockedProjects] = createSignal<readonly string[]>([])
  const locked = (projectID: string) => lockedProjects().includes(projectID)
  const account = createMemo(() => props.account)
  const freshness = createFreshness()
  // Frees all projects at once, without waiting for running decisions. Those are outdated from
  // here on and must not touch the locks, since a new run may already hold one for the same
  // project.
  createComputed(
    on(account, () => {
      freshness.invalidate()
      setLockedProjects([])
    })
  )

  // If `work` throws, the lock is released and the error goes on to the caller, who has to catch
  // it.
  async function run(
    projectID: string,
    decision: ReviewAction,
    work: () => Promise<DesktopResult<unknown>>
  ): Promise<DesktopResult<LatexReviewOutcome>> {
    // Nothing is awaited between this check and taking the lock, so two calls can't both get
    // through.
    if (locked(projectID)) return refusal("locked")
    const isFresh = freshness.capture()
    setLockedProjects((ids) => [...ids, projectID])
    try {
      // A rejection skips the preparation, so it goes ahead even if a tab is loading or can't be
      // saved.
      const isReady = decision === "reject" || (await prepareTabs(projectID, isFresh))
      // Must come before the check of `isReady`: after an account change the tabs also report that
      // they aren't ready, which would be taken for "locked".
      if (!isFresh()) return refusal("account-changed")
      if (!isReady) return refusal("locked")
      const answer = await work()
      if (!answer.ok) return isFresh() ? answer : refusal("account-changed")
      const outcome = latexReviewResult(answer.value)
      // The decision has been made by now, so an editor that can't follow adds an error but
      // doesn't turn the answer into a refusal.
      if (!(await applyOutcome(projectID, outcome, isFresh))) outcome.errors.push("sync")
      return isFresh() ? { ok: true, value: outcome } : refusal("account-changed")
    } finally {
      if (isFresh()) setLockedProjects((ids) => ids.filter((id) => id !== projectID))
    }
  }

  function prepareTabs(projectID: string, isFresh: () => boolean) {
    const open = () => props.tabsOf(projectID)
    return prepareEachTab(open, (tab) => isFresh() && prepareTab(tab))
  }

  /** Returns whether every editor has applied the outcome. */
  async function applyOutcome(projectID: string, outcome: LatexReviewOutcome, isFresh: () => boolean) {
    let isAppliedByAll = true
    for (const { editor } of props.tabsOf(projectID)) {
      // The async wrapper also turns a synchronous throw into a rejection, so one `catch` covers
      // both and the loop goes on to the next tab.
      const apply = async () => isFresh() && (editor?.applyReview?.(outcome) ?? true)
      if (!(await apply().catch(logFailure("bring a review into an open LaTeX tab")))) isAppliedByAll = false
    }
    return isAppliedByAll
  }

  return { locked, run }
}

async function prepareTab({ editor, ...tab }: ProjectTab) {
  if (tab.loading) return false
  // Without an editor nothing can be saved here, so the tab is ready only if neither flag is set.
  if (!editor) return !tab.dirty && !tab.failed
  return editor.prepareReview ? editor.prepareReview() : (await editor.save()) && !editor.dirty()
}

const refusal = (code: DesktopFailureCode) => ({ ok: false, code }) as const
