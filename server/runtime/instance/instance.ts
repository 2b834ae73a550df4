// A directory instance: the state that the server keeps in memory for an open folder.

import { Context, Effect, Fiber, Scope } from "effect"
import type { Project } from "#common/records/project.ts"
import { contains } from "#server/runtime/file/path.ts"
import { Path } from "#server/runtime/global.ts"

export interface Instance {
  readonly directory: string
  /** The root of the git working tree that contains the directory, or "/" outside of a repository. */
  readonly worktree: string
  /** Updated by the project service. Even the id can change, when the repository gets another remote. */
  project: Project
  /** Closes when the instance is disposed. */
  readonly scope: Scope.Scope
}

export const InstanceRef = Context.Reference<Instance | undefined>("@kestrune/InstanceRef", {
  defaultValue: () => undefined
})
export const WorkspaceRef = Context.Reference<string | undefined>("@kestrune/WorkspaceRef", {
  defaultValue: () => undefined
})

/** The instance of the current fiber. Dies if there is none. */
export const currentInstance = Effect.flatMap(InstanceRef, (instance) =>
  instance === undefined ? Effect.die(new Error("no directory instance")) : Effect.succeed(instance)
)

/** Whether a path is in the open folder or in the working tree around it. */
export const containsPath = (path: string, { directory, worktree }: Pick<Instance, "directory" | "worktree">) =>
  contains(directory, path) || (worktree !== "/" && contains(worktree, path))

/**
 * Returns the working tree, or the open folder if there is no repository. Also ignores a working tree that contains the
 * home directory, such as a repository for dot files: it would make all of the user's files part of the project.
 */
export const projectRoot = ({ directory, worktree }: Pick<Instance, "directory" | "worktree">) =>
  worktree === "/" || contains(worktree, Path.home) ? directory : worktree

/**
 * Returns an effect for a value that exists once per directory instance. It is created on first use, shared by all
 * callers and released with the instance. After a failure, or if `isCurrent` returns false, the next caller creates a
 * new one.
 */
export const perInstance = <A, E, R>(
  make: Effect.Effect<A, E, R | Scope.Scope>,
  isCurrent: (value: A) => boolean = () => true
) =>
  Effect.map(Effect.context<R>(), (context) => {
    const run = Effect.runForkWith(context)
    const values = new WeakMap<Instance, Fiber.Fiber<A, E>>()
    return Effect.flatMap(currentInstance, (instance) => {
      const fiber = values.get(instance)
      const exit = fiber?.pollUnsafe()
      const isUsable = exit === undefined || (exit._tag === "Success" && isCurrent(exit.value))
      if (fiber !== undefined && isUsable) return Fiber.join(fiber)
      const value = run(
        make.pipe(Effect.provideService(InstanceRef, instance), Scope.provide(instance.scope)) as Effect.Effect<A, E, R>
      )
      values.set(instance, value)
      return Fiber.join(value)
    })
  })
