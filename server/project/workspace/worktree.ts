// The workspace type for git worktrees.

import { Effect, Schema } from "effect"
import type { WorkspaceAdapter } from "#server/config/plugin/workspace-hook.ts"
import { Worktree } from "#server/project/worktree/worktree.ts"
import { type Instance, InstanceRef } from "#server/runtime/instance/instance.ts"

const WorktreeConfig = Schema.Struct({
  name: Schema.String,
  directory: Schema.String,
  branch: Schema.NullOr(Schema.String)
})
const decode = Schema.decodeUnknownSync(WorktreeConfig)

export const worktreeAdapter = Effect.gen(function* () {
  const worktrees = yield* Worktree
  const run = Effect.runPromiseWith(yield* Effect.context())
  const within = <A, E>(instance: Instance, work: Effect.Effect<A, E>) =>
    run(Effect.provideService(work, InstanceRef, instance))

  return {
    name: "Worktree",
    description: "Create a git worktree",
    configure: async (candidate, instance) => {
      const { name, directory } = await within(instance, worktrees.makeWorktreeInfo({ detached: true }))
      return { ...candidate, name, directory }
    },
    create: (workspace, _environment, _source, instance) => {
      const { name, directory, branch } = decode(workspace)
      return within(instance, worktrees.createFromInfo({ name, directory, ...(branch && { branch }) }))
    },
    list: async (instance) => {
      const found = await within(instance, worktrees.list())
      const projectID = instance.project.id
      return found.map(({ name, directory, branch = null }) => ({
        type: "worktree",
        name,
        branch,
        directory,
        projectID
      }))
    },
    remove: async (workspace, instance) => {
      await within(instance, worktrees.remove({ directory: decode(workspace).directory }))
    },
    target: (workspace) => ({ type: "local", directory: decode(workspace).directory })
  } satisfies WorkspaceAdapter
})
