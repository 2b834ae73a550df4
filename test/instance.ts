import type { Scope } from "effect"
import type { Project } from "#common/records/project.ts"
import type { Instance } from "#server/runtime/instance/instance.ts"

export const projectIn = (worktree: string, fields: Partial<Project> = {}): Project => ({
  id: "p",
  worktree,
  time: { created: 1, updated: 1 },
  sandboxes: [],
  ...fields
})

/** An instance of a directory that is the root of its project. */
export const instanceIn = (directory: string, scope: Scope.Scope, project?: Partial<Project>): Instance => ({
  directory,
  worktree: directory,
  project: projectIn(directory, project),
  scope
})
