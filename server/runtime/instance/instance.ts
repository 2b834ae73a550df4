// A directory instance: everything that the server keeps for one open folder.

import { Context, Effect, Fiber, Scope } from "effect"
import type { Project } from "#common/project.ts"
import { contains } from "#server/runtime/file/path.ts"
import { Path } from "#server/runtime/global.ts"

export interface Instance {
  readonly directory: string
  /** Root of the working tree that holds the directory; "/" outside of any repository. */
  readonly worktree: string
  /** The project service keeps it up to date; even its identifier changes when the repository gets another remote. */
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

/** The instance that the current work belongs to. */
export const currentInstance = Effect.flatMap(InstanceRef, (instance) =>
  instance === undefined ? Effect.die(new Error("no directory instance")) : Effect.succeed(instance)
)

/** Whether a path belongs to the open folder or to the working tree around it. */
export const containsPath = (path: string, { directory, worktree }: Pick<Instance, "directory" | "worktree">) =>
  contains(directory, path) || (worktree !== "/" && contains(worktree, path))

/**
 * The working tree, unless the home directory lies in it: there is no repository then, or one of the user's dot files,
 * and neither makes everything she owns a part of the project.
 */
export const projectRoot = ({ directory, worktree }: Pick<Instance, "directory" | "worktree">) =>
  worktree === "/" || contains(worktree, Path.home) ? directory : worktree

/**
 * A value of each directory instance: made on first use, by one maker for all callers, and released with the instance.
 * A maker that fails is asked again by the next caller, and so is one whose value is no longer current.
 */
export const perInstance = <A, E, R>(
  make: Effect.Effect<A, E, R | Scope.Scope>,
  isCurrent: (value: A) => boolean = () => true
) =>
  Effect.map(Effect.context<R>(), (context) => {
    const run = Effect.runForkWith(context)
    const values = new WeakMap<Instance, Fiber.Fiber<A, E>>()
    return Effect.flatMap(currentInstance, (instance) => {
      const known = values.get(instance)
      const made = known?.pollUnsafe()
      const isUsable = made === undefined || (made._tag === "Success" && isCurrent(made.value))
      if (known !== undefined && isUsable) return Fiber.join(known)
      const value = run(
        make.pipe(Effect.provideService(InstanceRef, instance), Scope.provide(instance.scope)) as Effect.Effect<A, E, R>
      )
      values.set(instance, value)
      return Fiber.join(value)
    })
  })
