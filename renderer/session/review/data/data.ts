// The changes for the review of a session, from Git or from its last turn.

import { type Accessor, createMemo, on } from "solid-js"
import { sameItems } from "#renderer/kit/same-items.ts"
import { type Change, listChanges } from "#renderer/session/review/data/change.ts"
import { loadReviewDiff, watchWorkingTree } from "#renderer/session/review/data/working-tree.ts"
import { REVIEW_MODES, type ReviewMode } from "#renderer/state/layout/record.ts"
import { useSessionLayout } from "#renderer/state/route/session.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { useSync } from "#renderer/sync/sync.ts"
import { beforeRevert } from "#renderer/timeline/model/turns.ts"

const VCS_MODES = { git: "working", branch: "branch", turn: undefined } as const
const WITHOUT_COMMITS: readonly ReviewMode[] = ["turn"]
/** The default branch has no mode "branch", which compares with the default branch. */
const ON_DEFAULT_BRANCH: readonly ReviewMode[] = ["git", "turn"]

/** Reads the changes from Git only while they are `wanted`. */
export function createSessionReviewData(wanted: Accessor<boolean>) {
  const [sdk, sync, { view }, turn] = [useSDK(), useSync(), useSessionLayout(), useLastTurn()]
  function modes() {
    const { branch, default_branch } = sync().data.vcs
    // Without a default branch there is no commit yet, and every file would count as new.
    if (!sync().hasGit || (branch && !default_branch)) return WITHOUT_COMMITS
    return branch && branch === default_branch ? ON_DEFAULT_BRANCH : REVIEW_MODES
  }
  const mode = createMemo(() => modes().find((mode) => mode === view().review.mode()) ?? modes()[0]!)
  const watched = createMemo(() => (wanted() ? VCS_MODES[mode()] : undefined))
  const workingTree = createMemo(on([sdk, watched], ([sdk, mode]) => mode && watchWorkingTree(sdk, mode)))
  const listed = () => (mode() === "turn" ? turn.diffs() : workingTree()?.diffs())
  const diffs = createMemo<readonly Change[]>((known) => listChanges(listed() ?? [], sync().data.path, known), [], {
    equals: sameItems
  })

  /** Returns undefined for the changes of a turn, whose patches are complete. */
  async function loadPatch({ repositoryPath }: Change) {
    const vcsMode = VCS_MODES[mode()]
    return vcsMode && loadReviewDiff(sdk(), vcsMode, repositoryPath)
  }

  return {
    modes,
    mode,
    diffs,
    turnChangedFiles: () => Boolean(turn.diffs()?.length),
    /** Whether the last turn may have changed files that were not recorded. */
    lacksTurnRecord: turn.lacksRecord,
    diffsReady: () => sync().ready && listed() !== undefined,
    failure: () => workingTree()?.failure(),
    refresh: () => void workingTree()?.refresh(),
    loadPatch
  }
}

/** The last turn that isn't reverted. */
function useLastTurn() {
  const [sync, { params }] = [useSync(), useSessionLayout()]
  const messages = () => (params.id ? sync().data.message[params.id] : [])
  const turn = createMemo(() => {
    const revert = sync().session.get(params.id ?? "")?.revert?.messageID
    const known = messages()
    return known && (beforeRevert(known, revert).findLast((message) => message.role === "user") ?? null)
  })
  return {
    /** Undefined until the messages have loaded. */
    diffs: () => (turn() === undefined ? undefined : (turn()?.summary?.diffs ?? [])),
    lacksRecord() {
      const asked = turn()?.id
      const answer = messages()?.findLast((message) => message.role === "assistant" && message.parentID === asked)
      // Checks that the answer is complete, because the summary is added later.
      return Boolean(answer && "completed" in answer.time && !turn()?.summary)
    }
  }
}
