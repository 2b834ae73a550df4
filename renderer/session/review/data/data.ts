// The changes that a session's review shows: those of version control, or those of its last turn.

import { type Accessor, batch, createMemo, createSignal, on } from "solid-js"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { REVIEW_MODES, type ReviewMode } from "#renderer/state/layout/record.ts"
import { sameList } from "#renderer/state/panel/tab-list.ts"
import { useSessionLayout } from "#renderer/state/route/session.ts"
import { useServerSync } from "#renderer/sync/mirror/context.tsx"
import { normalizeProjectInfo } from "#renderer/sync/read/normalize.ts"
import { upsert } from "#renderer/sync/read/sorted.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { formatServerError } from "#renderer/sync/server/error.ts"
import { useSync } from "#renderer/sync/sync.ts"
import { beforeRevert } from "#renderer/timeline/model/turns.ts"
import { type Change, listChanges } from "./change.ts"
import { loadReviewDiff, watchWorkingTree } from "./working-tree.ts"

const VCS_MODES = { git: "working", branch: "branch", turn: undefined } as const
const WITHOUT_GIT: readonly ReviewMode[] = ["turn"]
/** It is what the others are compared with. Before the first commit there is none. */
const ON_DEFAULT_BRANCH: readonly ReviewMode[] = ["git", "turn"]

/** Version control is asked only while the changes are `wanted`. */
export function createSessionReviewData(wanted: Accessor<boolean>) {
  const [sdk, sync, { view }, turnDiffs] = [useSDK(), useSync(), useSessionLayout(), useTurnDiffs()]
  const hasGit = createMemo(() => sync().hasGit)
  function modes() {
    if (!hasGit()) return WITHOUT_GIT
    const { branch, default_branch } = sync().data.vcs
    return branch && branch === (default_branch ?? branch) ? ON_DEFAULT_BRANCH : REVIEW_MODES
  }
  const mode = createMemo(() => modes().find((mode) => mode === view().review.mode()) ?? (hasGit() ? "git" : "turn"))
  const watched = createMemo(() => (wanted() ? VCS_MODES[mode()] : undefined))
  const workingTree = createMemo(on([sdk, watched], ([sdk, mode]) => mode && watchWorkingTree(sdk, mode)))
  const listed = () => (mode() === "turn" ? turnDiffs() : workingTree()?.diffs())
  const diffs = createMemo<readonly Change[]>((known) => listChanges(listed() ?? [], sync().data.path, known), [], {
    equals: sameList
  })

  /** Nothing for a turn: its patches are stored as they were made. */
  async function loadPatch({ repositoryPath }: Change) {
    const vcsMode = VCS_MODES[mode()]
    return vcsMode && loadReviewDiff(sdk(), vcsMode, repositoryPath)
  }

  return {
    hasGit,
    modes,
    mode,
    diffs,
    turnChangedFiles: () => Boolean(turnDiffs()?.length),
    diffsReady: () => sync().ready && listed() !== undefined,
    failure: () => workingTree()?.failure(),
    refresh: () => void workingTree()?.refresh(),
    loadPatch,
    gitInit: createGitInit()
  }
}

/** Nothing until the messages are there. Turns that were undone don't count. */
function useTurnDiffs() {
  const [sync, { params }] = [useSync(), useSessionLayout()]
  const turn = createMemo(() => {
    const messages = params.id ? sync().data.message[params.id] : []
    const revert = sync().session.get(params.id ?? "")?.revert?.messageID
    return messages && (beforeRevert(messages, revert).findLast((message) => message.role === "user") ?? null)
  })
  return () => (turn() === undefined ? undefined : (turn()?.summary?.diffs ?? []))
}

function createGitInit() {
  const [sdk, sync, server, { t }] = [useSDK(), useSync(), useServerSync(), useLanguage()]
  const [pending, setPending] = createSignal(false)

  async function run() {
    const [directory, projects] = [sync(), server()]
    setPending(true)
    try {
      const { data: project } = await sdk().client.project.initGit()
      batch(() => {
        projects.update((draft) => upsert(draft.project, normalizeProjectInfo(project)))
        directory.update((draft) => (draft.project = project.id))
      })
    } catch (error) {
      console.warn("[session-review] failed to create a repository", error)
      showToast({
        variant: "error",
        title: t("session.review.initGitFailed"),
        description: formatServerError(error, t)
      })
    } finally {
      setPending(false)
    }
  }

  return { pending, run }
}
