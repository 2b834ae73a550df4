// Every folder belongs to a project; clones and working trees of one repository share it.

import { Context, Effect } from "effect"
import { type Project as ProjectRecord } from "#common/project.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

export class Project extends Context.Service<
  Project,
  {
    /** `sandbox` is the working tree that holds the directory. */
    readonly fromDirectory: (
      directory: string
    ) => Effect.Effect<{ readonly project: ProjectRecord; readonly sandbox: string }, unknown>
  }
>()("@kestrune/Project") {
  static readonly node = LayerNode.unbound(Project)
}
