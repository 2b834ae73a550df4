// The changes that a session's review shows: those of version control, or those of its last turn.

import { type Accessor, createMemo, on } from "solid-js"
import { type Change, listChanges } from "#renderer/session/review/data/change.ts"
import { loadReviewDiff, watchWorkingTree } from "#renderer/session/review/data/working-tree.ts"
import { REVIEW_MODES, type ReviewMode } from "#renderer/state/layout/record.ts"
import { sameList } from "#renderer/state/panel/tab-list.ts"
import { useSessionLayout } from "#renderer/state/route/session.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { useSync } from "#renderer/sync/sync.ts"
import { beforeRevert } from "#renderer/timeline/model/turns.ts"

const VCS_MODES = { git: "working", branch: "branch", turn: undefined } as const
const WITHOUT_COMMITS: readonly ReviewMode[] = ["turn"]
/** It is what the others are compared with. */
const ON_DEFAULT_BRANCH: readonly ReviewMode[] = ["git", "turn"]

/** Version control is asked only while the changes are `wanted`. */
export function createSessionReviewData(wanted: Accessor<boolean>) {
  const [sdk, sync, { view }, turn] = [useSDK(), useSync(), useSessionLayout(), useLastTurn()]
  function modes() {
    const { branch, default_branch } = sync().data.vcs
    // Before the first commit every file of the folder would count as new. There is no default branch then.
    if (!sync().hasGit || (branch && !default_branch)) return WITHOUT_COMMITS
    return branch && branch === default_branch ? ON_DEFAULT_BRANCH : REVIEW_MODES
  }
  const mode = createMemo(() => modes().find((mode) => mode === view().review.mode()) ?? modes()[0]!)
  const watched = createMemo(() => (wanted() ? VCS_MODES[mode()] : undefined))
  const workingTree = createMemo(on([sdk, watched], ([sdk, mode]) => mode && watchWorkingTree(sdk, mode)))
  const listed = () => (mode() === "turn" ? turn.diffs() : workingTree()?.diffs())
  const diffs = createMemo<readonly Change[]>((known) => listChanges(listed() ?? [], sync().data.path, known), [], {
    equals: sameList
  })

  /** Nothing for a turn: its patches are stored as they were made. */
  async function loadPatch({ repositoryPath }: Change) {
    const vcsMode = VCS_MODES[mode()]
    return vcsMode && loadReviewDiff(sdk(), vcsMode, repositoryPath)
  }

  return {
    modes,
    mode,
    diffs,
    turnChangedFiles: () => Boolean(turn.diffs()?.length),
    /** The last turn may have changed files, and nobody knows which. */
    lacksTurnRecord: turn.lacksRecord,
    diffsReady: () => sync().ready && listed() !== undefined,
    failure: () => workingTree()?.failure(),
    refresh: () => void workingTree()?.refresh(),
    loadPatch
  }
}

/** Turns that were undone don't count. */
function useLastTurn() {
  const [sync, { params }] = [useSync(), useSessionLayout()]
  const messages = () => (params.id ? sync().data.message[params.id] : [])
  const turn = createMemo(() => {
    const revert = sync().session.get(params.id ?? "")?.revert?.messageID
    const known = messages()
    return known && (beforeRevert(known, revert).findLast((message) => message.role === "user") ?? null)
  })
  return {
    /** Nothing until the messages are there. */
    diffs: () => (turn() === undefined ? undefined : (turn()?.summary?.diffs ?? [])),
    lacksRecord() {
      const asked = turn()?.id
      const answer = messages()?.findLast((message) => message.role === "assistant" && message.parentID === asked)
      // A new turn gets its summary a moment after its message.
      return Boolean(answer && "completed" in answer.time && !turn()?.summary)
    }
  }
}
