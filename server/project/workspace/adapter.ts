// The types of workspaces that a project supports: git worktrees, and those of its plugins.

import { Context, Effect, Layer } from "effect"
import type { WorkspaceAdapterEntry } from "#common/workspace.ts"
import { Plugin } from "#server/config/plugin/plugin.ts"
import type { WorkspaceAdapter } from "#server/config/plugin/workspace-hook.ts"
import { worktreeAdapter } from "#server/project/workspace/worktree.ts"
import { Worktree } from "#server/project/worktree/worktree.ts"
import { Database } from "#server/runtime/database/database.ts"
import { currentInstance, type Instance } from "#server/runtime/instance/instance.ts"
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
        const own = (yield* plugins.list()).flatMap(({ workspace }) => Object.entries(workspace ?? {}))
        return { instance: yield* currentInstance, byType: new Map([...Object.entries(builtIn), ...own]) }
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
