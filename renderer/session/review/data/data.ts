// The changes for the review of a session, from Git or from its last turn.

import { type Accessor, createMemo, createResource, on } from "solid-js"
import { sameJSON } from "#common/json.ts"
import type { Message, UserMessage } from "#common/records/message.ts"
import { sameItems } from "#renderer/kit/same-items.ts"
import { type Change, listChanges } from "#renderer/session/review/data/change.ts"
import { loadReviewDiff, watchWorkingTree } from "#renderer/session/review/data/working-tree.ts"
import { REVIEW_MODES, type ReviewMode } from "#renderer/state/layout/record.ts"
import { useSessionLayout } from "#renderer/state/route/session.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { useSync } from "#renderer/sync/sync.ts"
import { listTurnDiffs } from "#renderer/timeline/model/listed-diffs.ts"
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
  const loadedTurn = createLoadedTurn(commentedViews)
  function modes() {
    const { branch, default_branch } = sync().data.vcs
    // Without a default branch there is no commit yet, and every file would count as new.
    if (!sync().hasGit || (branch && !default_branch)) return WITHOUT_COMMITS
    return branch && branch === default_branch ? ON_DEFAULT_BRANCH : REVIEW_MODES
  }
  // A folder can come under Git while the user is commenting on a turn.
  const defaultMode = () => (loadedTurn.isCommented() ? "turn" : modes()[0]!)
  const mode = createMemo(() => modes().find((mode) => mode === view().review.mode()) ?? defaultMode())
  const isTurnWanted = () => isWanted() && mode() === "turn"
  const olderTurn = createOlderTurn(() => isTurnWanted() && loadedTurn.turn() === null)
  const turn = () => (loadedTurn.turn() === null ? olderTurn.turn() : loadedTurn.turn())
  /** Undefined until the messages have loaded. */
  const turnDiffs = createMemo(() => (turn() === undefined ? undefined : listTurnDiffs(turn()?.summary?.diffs)))
  const watchedMode = createMemo(() => (isWanted() ? VCS_MODES[mode()] : undefined))
  const workingTree = createMemo(on([sdk, watchedMode], ([sdk, mode]) => mode && watchWorkingTree(sdk, mode)))
  const listedDiffs = () => (mode() === "turn" ? turnDiffs() : workingTree()?.diffs())
  /** The mode, or the id of the turn. */
  const source = createMemo(() => (mode() === "turn" ? turn()?.id : undefined) ?? mode())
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
    turnChangedFiles: () => Boolean(turnDiffs()?.length),
    /** Whether the turn may have changed files that were not recorded. */
    lacksTurnRecord: loadedTurn.lacksRecord,
    diffsReady: () => sync().ready && listedDiffs() !== undefined,
    failure: () => (mode() === "turn" ? olderTurn.failure() : workingTree()?.failure()),
    refresh: () => void (mode() === "turn" ? olderTurn.retry() : workingTree()?.refresh()),
    loadPatch
  }
}

/**
 * The last loaded turn with changes that isn't reverted. While the user is commenting on the changes of a turn, it stays
 * that one.
 */
function createLoadedTurn(commentedViews: Accessor<readonly string[]>) {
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
    return turns.findLast(isCommented) ?? turns.findLast((turn) => hasChanges(turn) || lacksRecord(turn)) ?? null
  })
  return {
    /** Undefined until the messages have loaded, null if none of their turns has changes. */
    turn,
    isCommented: () => Boolean(turn() && isCommented(turn()!)),
    lacksRecord: () => Boolean(turn() && lacksRecord(turn()!))
  }
}

const hasChanges = (turn: UserMessage) => listTurnDiffs(turn.summary?.diffs).length > 0

/** Looks for the last turn with changes among the messages that aren't loaded. */
function createOlderTurn(isWanted: Accessor<boolean>) {
  const sync = useSync()
  const { params } = useSessionLayout()
  type Source = { sessionID: string; revert: string | undefined }
  function findSource(last: Source | undefined) {
    const { session } = sync()
    const { id: sessionID } = params
    // A panel that opens again needn't read the conversation again.
    if (!isWanted()) return last?.sessionID === sessionID ? last : undefined
    if (!sessionID || !session.history.more(sessionID)) return undefined
    return { sessionID, revert: session.get(sessionID)?.revert?.messageID }
  }
  const source = createMemo<Source | undefined>(findSource, undefined, { equals: sameJSON })

  async function find({ sessionID, revert }: Source) {
    for await (const page of sync().session.history.readPages(sessionID)) {
      const messages = page.map(({ info }) => info)
      const turns = messagesBeforeRevert(messages, revert).filter((message) => message.role === "user")
      const turn = turns.findLast(hasChanges)
      if (turn) return turn
    }
    return null
  }
  const [found, { refetch }] = createResource(source, find)

  return {
    /** Undefined until the search has ended, null if there is no such turn. */
    turn: () => (!source() ? null : found.state === "ready" ? found() : undefined),
    failure: (): unknown => (source() ? found.error : undefined),
    retry: () => void refetch()
  }
}
