// The types of workspaces that a project supports: git worktrees, and those of its plugins.

import { Context, Effect, Layer, Schema } from "effect"
import type { WorkspaceAdapterEntry } from "#common/records/workspace.ts"
import type { WorkspaceAdapter } from "#server/config/plugin/hooks.ts"
import { Plugin } from "#server/config/plugin/plugin.ts"
import { Worktree } from "#server/project/worktree/worktree.ts"
import { Database } from "#server/runtime/database/database.ts"
import { currentInstance, type Instance, InstanceRef } from "#server/runtime/instance/instance.ts"
import { InstanceStore } from "#server/runtime/instance/store.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

interface ProjectAdapters {
  /** The instance of the project's main working tree, in which the adapters run. */
  readonly instance: Instance
  readonly byType: ReadonlyMap<string, WorkspaceAdapter>
}

export class WorkspaceAdapters extends Context.Service<
  WorkspaceAdapters,
  {
    /** Opens the project's folder if necessary, since its adapters come from its plugins. */
    readonly of: (projectID: string) => Effect.Effect<ProjectAdapters, Error>
    readonly list: (projectID: string) => Effect.Effect<readonly WorkspaceAdapterEntry[], Error>
  }
>()("@kestrune/WorkspaceAdapters") {
  static readonly layer = Layer.effect(WorkspaceAdapters, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: WorkspaceAdapters,
    layer: WorkspaceAdapters.layer,
    dependencies: [Database.node, InstanceStore.node, Plugin.node, Worktree.node]
  })
}

function* make() {
  const { db } = yield* Database
  const instances = yield* InstanceStore
  const plugins = yield* Plugin
  const builtIn = { worktree: yield* worktreeAdapter }

  const of = Effect.fn("WorkspaceAdapters.of")(function* (projectID: string) {
    const [project] = yield* Effect.orDie(
      db<{ worktree: string }>`SELECT worktree FROM project WHERE id = ${projectID}`
    )
    if (project === undefined) return yield* Effect.fail(new Error(`Project not found: ${projectID}`))
    return yield* instances.provide(
      { directory: project.worktree },
      Effect.gen(function* () {
        const pluginAdapters = (yield* plugins.list()).flatMap(({ workspace }) => Object.entries(workspace ?? {}))
        return { instance: yield* currentInstance, byType: new Map([...Object.entries(builtIn), ...pluginAdapters]) }
      })
    )
  })

  return WorkspaceAdapters.of({
    of,
    list: (projectID) =>
      Effect.map(of(projectID), ({ byType }) =>
        Array.from(byType, ([type, { name, description }]) => ({ type, name, description }))
      )
  })
}

const WorktreeConfig = Schema.Struct({
  name: Schema.String,
  directory: Schema.String,
  branch: Schema.NullOr(Schema.String)
})
const decode = Schema.decodeUnknownSync(WorktreeConfig)

const worktreeAdapter = Effect.gen(function* () {
  const worktrees = yield* Worktree
  const run = Effect.runPromiseWith(yield* Effect.context())
  const runInInstance = <A, E>(instance: Instance, work: Effect.Effect<A, E>) =>
    run(Effect.provideService(work, InstanceRef, instance))

  return {
    name: "Worktree",
    description: "Create a git worktree",
    configure: async (candidate, instance) => {
      const { name, directory } = await runInInstance(instance, worktrees.makeWorktreeInfo({ detached: true }))
      return { ...candidate, name, directory }
    },
    create: (workspace, _environment, _source, instance) => {
      const { name, directory, branch } = decode(workspace)
      return runInInstance(instance, worktrees.createFromInfo({ name, directory, ...(branch && { branch }) }))
    },
    list: async (instance) => {
      const found = await runInInstance(instance, worktrees.list())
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
      await runInInstance(instance, worktrees.remove({ directory: decode(workspace).directory }))
    },
    target: (workspace) => ({ type: "local", directory: decode(workspace).directory })
  } satisfies WorkspaceAdapter
})
