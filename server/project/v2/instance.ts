// Services that keep a state for each open folder can work for a location too.

import { Effect, type Scope } from "effect"
import { type Instance } from "#server/runtime/instance/instance.ts"
import { Location } from "#server/runtime/location.ts"

/** The location as such a folder. Nothing of the folder is opened for it; what is kept ends with the location. */
export const locationInstance = Effect.gen(function* (): Effect.fn.Return<Instance, never, Location | Scope.Scope> {
  const { directory, project, vcs } = yield* Location
  const record = { id: project.id, worktree: project.directory, time: { created: 0, updated: 0 }, sandboxes: [] }
  return {
    directory,
    worktree: project.directory,
    project: { ...record, ...(vcs !== undefined && { vcs }) },
    scope: yield* Effect.scope
  }
})
