// The changes for the review of a session, from Git or from its last turn.

import { type Accessor, createMemo, on } from "solid-js"
import type { Message, UserMessage } from "#common/message.ts"
import { sameItems } from "#renderer/kit/same-items.ts"
import { type Change, listChanges } from "#renderer/session/review/data/change.ts"
import { loadReviewDiff, watchWorkingTree } from "#renderer/session/review/data/working-tree.ts"
import { REVIEW_MODES, type ReviewMode } from "#renderer/state/layout/record.ts"
import { useSessionLayout } from "#renderer/state/route/session.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { useSync } from "#renderer/sync/sync.ts"
import { messagesBeforeRevert } from "#renderer/timeline/model/turns.ts"

const VCS_MODES = { git: "working", branch: "branch", turn: undefined } as const
const WITHOUT_COMMITS: readonly ReviewMode[] = ["turn"]
/** The default branch has no mode "branch", which compares with the default branch. */
const ON_DEFAULT_BRANCH: readonly ReviewMode[] = ["git", "turn"]

/** Reads the changes from Git only while `isWanted` returns true. */
export function createSessionReviewData(isWanted: Accessor<boolean>, commentedViews: Accessor<readonly string[]>) {
  const sdk = useSDK()
  const sync = useSync()
  const { view } = useSessionLayout()
  const turn = useShownTurn(commentedViews)
  function modes() {
    const { branch, default_branch } = sync().data.vcs
    // Without a default branch there is no commit yet, and every file would count as new.
    if (!sync().hasGit || (branch && !default_branch)) return WITHOUT_COMMITS
    return branch && branch === default_branch ? ON_DEFAULT_BRANCH : REVIEW_MODES
  }
  // A folder can come under Git while the user is commenting on a turn.
  const defaultMode = () => (turn.isCommented() ? "turn" : modes()[0]!)
  const mode = createMemo(() => modes().find((mode) => mode === view().review.mode()) ?? defaultMode())
  const watchedMode = createMemo(() => (isWanted() ? VCS_MODES[mode()] : undefined))
  const workingTree = createMemo(on([sdk, watchedMode], ([sdk, mode]) => mode && watchWorkingTree(sdk, mode)))
  const listedDiffs = () => (mode() === "turn" ? turn.diffs() : workingTree()?.diffs())
  /** The mode, or the id of the turn. */
  const source = createMemo(() => (mode() === "turn" ? turn.id() : undefined) ?? mode())
  const viewOf = (path: string) => `${source()}\n${path}`
  const isCommented = (path: string) => commentedViews().includes(viewOf(path))
  // A new list for each source, so that none keeps the commented files of another.
  const changes = createMemo(
    on(source, () =>
      createMemo<readonly Change[]>(
        (known) => listChanges(listedDiffs() ?? [], sync().data.path, known, isCommented),
        [],
        {
          equals: sameItems
        }
      )
    )
  )

  /** Returns undefined for the changes of a turn, whose patches are complete. */
  async function loadPatch({ repositoryPath }: Change) {
    const vcsMode = VCS_MODES[mode()]
    return vcsMode && loadReviewDiff(sdk(), vcsMode, repositoryPath)
  }

  return {
    modes,
    mode,
    source,
    /** Names a changed file, so that a comment on it can't appear in the changes of another mode or turn. */
    viewOf,
    diffs: () => changes()(),
    turnChangedFiles: () => Boolean(turn.diffs()?.length),
    /** Whether the turn may have changed files that were not recorded. */
    lacksTurnRecord: turn.lacksRecord,
    diffsReady: () => sync().ready && listedDiffs() !== undefined,
    failure: () => workingTree()?.failure(),
    refresh: () => void workingTree()?.refresh(),
    loadPatch
  }
}

/**
 * The last turn with changes that isn't reverted, because a new turn has none at first. While the user is commenting on
 * the changes of a turn, it stays that one.
 */
function useShownTurn(commentedViews: Accessor<readonly string[]>) {
  const sync = useSync()
  const { params } = useSessionLayout()
  const messages = () => (params.id ? sync().data.message[params.id] : [])
  const isCommented = ({ id }: Message) => commentedViews().some((view) => view.startsWith(`${id}\n`))

  function lacksRecord({ id, summary }: UserMessage) {
    if (summary) return false
    const answer = messages()?.findLast((message) => message.role === "assistant" && message.parentID === id)
    // Checks that the answer is complete, because the summary is added later.
    return Boolean(answer && "completed" in answer.time)
  }

  const turn = createMemo(() => {
    const revert = sync().session.get(params.id ?? "")?.revert?.messageID
    const allMessages = messages()
    if (!allMessages) return undefined
    const turns = messagesBeforeRevert(allMessages, revert).filter((message) => message.role === "user")
    const hasChanges = (turn: UserMessage) => Boolean(turn.summary?.diffs?.length) || lacksRecord(turn)
    return turns.findLast(isCommented) ?? turns.findLast(hasChanges) ?? turns.at(-1) ?? null
  })
  return {
    id: () => turn()?.id,
    isCommented: () => Boolean(turn() && isCommented(turn()!)),
    /** Undefined until the messages have loaded. */
    diffs: () => (turn() === undefined ? undefined : (turn()?.summary?.diffs ?? [])),
    lacksRecord: () => Boolean(turn() && lacksRecord(turn()!))
  }
}
