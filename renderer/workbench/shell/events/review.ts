// Polls a manuscript evaluation, which continues in the cloud after its tool has returned.

import { createEffect, createMemo, on, onCleanup } from "solid-js"
import { isRecord, type JsonRecord } from "#common/json.ts"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"
import type { ShellBridge } from "#renderer/workbench/shell/bridge.ts"
import { accountKey } from "#renderer/workbench/shell/state/account.ts"
import type { ShellStore } from "#renderer/workbench/shell/state/shell-state.ts"

/**
 * Counted from an answer to the next request, so requests for one task don't overlap however slow
 * they are.
 */
const POLL_MS = 5000
const FINAL_STATUSES = new Set<unknown>(["completed", "success", "error", "failed", "cancelled"])

/** `refreshTab` reloads the tab of a review project. */
export function monitorShellReview(
  { state, setState }: ShellStore,
  native: ShellBridge | undefined,
  refreshTab: (projectID: string) => void
) {
  const review = native?.review
  if (!review) return
  // A string compares by value, so the effect below restarts only if the task, project or account
  // really changes. `undefined` ends the polling.
  const taskKey = createMemo(() =>
    state.reviewMonitor && state.reviewTaskID && state.account
      ? JSON.stringify([state.reviewTaskID, state.reviewProjectID, accountKey(state)])
      : undefined
  )

  // With tabs only the project's tab is refreshed. Otherwise the page is reloaded, but only while
  // the review panel shows it.
  function refreshPage() {
    if (native?.workspaceTabs) refreshTab(state.reviewProjectID)
    else if (state.panel === "review") void native?.navigate?.("reload").catch(logFailure("reload the review"))
  }

  function showProgress(row: JsonRecord) {
    // Another tool may have replaced the activity since the poll began.
    if (state.activity?.module !== "review") return
    // The detailed step wins. If neither field is text, the previous steps stay.
    const step = [row["step_detail"], row["current_step"]].find((text) => typeof text === "string")
    const status = FINAL_STATUSES.has(row["status"]) ? "done" : "running"
    setState({ activity: { ...state.activity, status, ...(step !== undefined && { steps: [step] }) } })
  }

  createEffect(
    on(taskKey, (task) => {
      if (!task) return
      const isFresh = createFreshness().capture()
      let timer: ReturnType<typeof setTimeout> | undefined
      // Stops a waiting poll when the task changes. One whose request is already under way is
      // stopped by `isFresh` instead.
      onCleanup(() => clearTimeout(timer))

      const poll = async () => {
        const answer = await review.task(state.reviewTaskID).catch(logFailure("ask for the review's progress"))
        if (!isFresh()) return
        // A failed request becomes an empty row, which has no final status, so polling goes on.
        const row = answer?.ok && isRecord(answer.value) ? answer.value : {}
        showProgress(row)
        if (row["status"] === "completed") refreshPage()
        if (!FINAL_STATUSES.has(row["status"])) timer = setTimeout(poll, POLL_MS)
      }
      refreshPage()
      void poll()
    })
  )
}
