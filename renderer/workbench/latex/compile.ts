// Follows compile jobs that the agent has started, because their project may not have a tab.

import { LOCAL_BACKEND } from "#common/product.ts"
import { windowAccount } from "#renderer/latex/account.ts"
import { type CompileBridge, latexCompileJobs } from "#renderer/latex/compile/jobs.ts"
import type { ShellBridge } from "#renderer/workbench/shell/bridge.ts"
import type { AccountState } from "#renderer/workbench/shell/state/account.ts"
import type { Activity } from "#renderer/workbench/shell/state/shell-state.ts"

type Compile = NonNullable<Activity["compile"]>

export function createCompileFollower(state: Readonly<AccountState>, native: Pick<ShellBridge, "latex"> | undefined) {
  const bridge = native?.latex
  // The account and the backend are read at each call and not when the follower is created, so a
  // lookup after an account change uses the new account's jobs.
  const jobsOf = (latex: CompileBridge, projectID: string) =>
    latexCompileJobs(latex, {
      account: windowAccount(),
      projectID,
      isLocal: state.account?.backend === LOCAL_BACKEND
    })

  return {
    follow({ projectID, jobID }: Compile) {
      if (canFollow(bridge)) jobsOf(bridge, projectID).adopt(jobID)
    },
    // Compares ids only. The answer is false without a usable bridge, and also once the project's
    // record holds another job.
    isRunning: ({ projectID, jobID }: Compile) => canFollow(bridge) && jobsOf(bridge, projectID).job.id === jobID
  }
}

/**
 * The presence of `status` stands for the whole compile bridge. As a type guard it lets both
 * callers above pass the bridge on without a cast, and a missing bridge gives false.
 */
const canFollow = (latex: Partial<CompileBridge> | undefined): latex is CompileBridge => latex?.status !== undefined
