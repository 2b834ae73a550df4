// The checkout in which a new session will work: "main" (the draft's directory), "create" (a new worktree), or a path.

import { createMemo, createSignal } from "solid-js"
import { pathKey } from "#renderer/kit/path-key.ts"
import { useServerSync } from "#renderer/sync/mirror/server-sync.tsx"
import { useSDK } from "#renderer/sync/sdk.ts"
import { useSync } from "#renderer/sync/sync.ts"

export type NewSessionWorkspace = ReturnType<typeof createNewSessionWorkspaceController>

export const MAIN_WORKTREE = "main"
export const CREATE_WORKTREE = "create"

export function createNewSessionWorkspaceController() {
  const sdk = useSDK()
  const sync = useSync()
  const server = useServerSync()
  const [chosenWorktree, setChosenWorktree] = createSignal<string>()

  const git = () => sync().hasGit
  // Without Git, or while the project has no worktree path, the draft's own directory serves as
  // the root.
  const root = () => (git() && sync().project?.worktree) || sdk().directory
  const workspaces = () => sync().project?.sandboxes ?? []
  // Shown only if the project has other checkouts already.
  const visible = () => git() && workspaces().length > 0

  // Checks the choice again whenever the offers change, instead of clearing it. If "/repo/a" is
  // chosen and then leaves the sandboxes, the value becomes "main". A choice that equals the
  // draft's directory also becomes "main", so one checkout never has two values.
  const value = createMemo(() => {
    const worktree = chosenWorktree()
    const isOffered = worktree && visible() && [CREATE_WORKTREE, root(), ...workspaces()].includes(worktree)
    return isOffered && pathKey(worktree) !== pathKey(sdk().directory) ? worktree : MAIN_WORKTREE
  })
  // A new worktree has no branch to show yet, so "create" uses the current directory's branch, as
  // "main" does. For a path, the branch comes from that checkout's own synced data.
  const branch = createMemo(() => {
    const isHere = value() === MAIN_WORKTREE || value() === CREATE_WORKTREE
    return (isHere ? sync().data : server().child(value())[0]).vcs.branch
  })

  return {
    selection: {
      value,
      set: (worktree: string) => void setChosenWorktree(worktree),
      reset: () => void setChosenWorktree()
    },
    project: { root, workspaces, git, isLoaded: () => sync().project !== undefined },
    bar: { visible, branch }
  }
}
